#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace runs {

// Who answers a message that names no account, and how.
struct Answering {
    std::string account;  // or "auto"
    std::string model;
    std::string effort;      // empty: the agent's
    bool is_chosen = false;  // the person wants this account in this chat
};

// What the person chose for the chat, as long as that account is connected; else what the agent has of its
// own; else the account that the chat has been with, where that does this as well as any other.
Answering answering_in(store::Connection& db, const Json& agent, std::string_view conversation,
                       bool has_files = false);

}  // namespace runs
