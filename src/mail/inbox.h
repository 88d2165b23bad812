#pragma once

#include "mail/mailbox.h"
#include "mail/messages.h"

// Mailbox operations. Each opens its own connection and times out after 90 seconds.
namespace mail {

struct InboxEntry {
    std::uint32_t id = 0;
    std::optional<Message> message;  // without its text; nullopt if it can't be read
};

std::vector<InboxEntry> newest_messages(const Mailbox& mailbox, std::size_t max_count,
                                        bool only_unread = false);

// The newest messages whose text contains the words as a phrase, otherwise those with all of the words. A
// server may not support words with accents, so these are searched for only in the senders and subjects of
// the newest 300 messages; `is_full_text` is then false.
struct SearchResults {
    std::vector<InboxEntry> messages;
    bool is_full_text = true;
};
SearchResults find_messages(const Mailbox& mailbox, const std::string& words);

std::optional<std::string> read_source(const Mailbox& mailbox, std::uint32_t id);  // nullopt if not found

std::string add_to_drafts(const Mailbox& mailbox, std::string_view message);  // returns the folder's name

std::string describe_mailbox(const Mailbox& mailbox);  // "ana · 120 messages, 4 unread"

std::string describe(const InboxEntry& listed);  // one line

}  // namespace mail
