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

// A new chat with the account of that id, with the one that "auto" gives, or with the agent's own. Without a
// title it gets one from what is asked there first.
std::string new_conversation(store::Connection& db, std::string_view account, std::string_view project,
                             std::string_view agent, std::string_view title = "", const std::string& id = "");

}  // namespace runs
