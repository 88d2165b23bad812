#pragma once

#include "promotion/networks/requests.h"

// Letters that the person finds among the drafts of their mailbox, and sends or not.
namespace networks {

std::string draft_in_gmail(const Posting& posting);
std::string draft_in_outlook(const Posting& posting);

// What the mailboxes take; both fail with the sentence that says what is wrong with the letter. The first is
// the whole message, the second what Outlook makes one of.
std::string write_message(const Json& post, const std::vector<MediaItem>& media);
Json outlook_message(const Json& post, const std::vector<MediaItem>& media);

}  // namespace networks
