#pragma once

#include "promotion/networks/requests.h"

// Saves emails as drafts in the user's mailbox, where the user decides whether to send them.
namespace networks {

std::string save_gmail_draft(const Posting& posting);
std::string save_outlook_draft(const Posting& posting);

// Returns the complete MIME message. Fails with a message that tells what is wrong with the email.
std::string build_mime_message(const Json& post, const std::vector<MediaItem>& media);

}  // namespace networks
