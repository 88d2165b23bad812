#pragma once

#include "promotion/networks/requests.h"

// Saves emails as drafts in the user's mailbox, where the user decides whether to send them.
namespace networks {

std::string draft_in_gmail(const Posting& posting);
std::string draft_in_outlook(const Posting& posting);

// Returns the complete MIME message. Fails with a message that tells what is wrong with the email.
std::string write_message(const Json& post, const std::vector<MediaItem>& media);

}  // namespace networks
