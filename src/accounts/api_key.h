#pragma once

#include <optional>
#include <string>

#include "store/workspace.h"

// API keys of accounts, each sealed in a settings row of its own and never stored in the account's record.
namespace accounts {

// Saves the key. The account is then not connected until its next check. An empty key deletes the saved one.
void save_api_key(store::Workspace& workspace, const std::string& account, std::string_view key);

std::optional<std::string> load_api_key(store::Connection& db, std::string_view account);

}  // namespace accounts
