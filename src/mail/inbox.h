#pragma once

#include "mail/mailbox.h"
#include "mail/messages.h"

// What is done with a mailbox: each with a connection of its own, and within 90 seconds.
namespace mail {

struct Listed {
    std::uint32_t id = 0;
    std::optional<Message> message;  // without its text; nothing when it can't be read
};

std::vector<Listed> newest_messages(const Mailbox& mailbox, std::size_t most, bool only_unread = false);

// The newest whose text has the words as they stand, else those with all of them. Words that a server may not
// know, those with accents, are looked for among the senders and subjects of the newest 300 messages.
struct Found {
    std::vector<Listed> messages;
    bool in_all = true;
};
Found find_messages(const Mailbox& mailbox, const std::string& words);

std::optional<std::string> read_source(const Mailbox& mailbox, std::uint32_t id);  // nothing: it is not there

std::string add_to_drafts(const Mailbox& mailbox, std::string_view message);  // gives the folder

std::string describe_mailbox(const Mailbox& mailbox);  // "ana · 120 messages, 4 unread"

std::string describe(const Listed& listed);  // one line

}  // namespace mail
