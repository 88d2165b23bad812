#pragma once

#include "mail/mailbox.h"
#include "store/connection.h"

// The person's mailboxes, which stand among the channels that their agents publish to.
namespace mail {

Json list_channels(store::Connection& db);  // as the page may see them

Mailbox load_mailbox(store::Connection& db, std::string_view channel);

// Switches one on or off; nothing else of it can be changed yet.
Json save_channel(store::Connection& db, const Json& channel);

void remove_channel(store::Connection& db, std::string_view channel);  // and takes it from all agents

}  // namespace mail
