#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace runs {

// The account that answers a message without a chosen account, and its settings.
struct ChatAccount {
    std::string account;  // or "auto"
    std::string model;
    std::string effort;      // empty: the agent's
    bool is_chosen = false;  // the user chose this account for this chat
};

// Returns the user's choice for the chat if that account is connected, otherwise the agent's own settings. If
// those leave the account open, prefers the one that the chat has used before.
ChatAccount choose_chat_account(store::Connection& db, const Json& agent, std::string_view conversation,
                                bool has_files = false);

// Creates a chat and returns its id. `account` is an id or "auto"; if empty, the agent's own account is used.
// Without a title, the chat is named after its first message.
std::string new_conversation(store::Connection& db, std::string_view account, std::string_view project,
                             std::string_view agent, std::string_view title = "", const std::string& id = "");

}  // namespace runs
