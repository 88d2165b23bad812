#pragma once

#include "promotion/networks/requests.h"

// Letters that the person finds among the drafts of their mailbox, and sends or not.
namespace networks {

std::string draft_in_gmail(const Posting& posting);
std::string draft_in_outlook(const Posting& posting);

// The whole message, as mailboxes take it; fails with the sentence that says what is wrong with the letter.
std::string write_message(const Json& post, const std::vector<MediaItem>& media);

}  // namespace networks
