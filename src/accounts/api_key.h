#pragma once

#include <optional>
#include <string>

#include "store/workspace.h"

// The key of an account for a web service is sealed in a settings row of its own and never part of the
// account.
namespace accounts {

// The account then counts as not connected until it is checked. An empty key takes the old one away.
void save_api_key(store::Workspace& workspace, const std::string& account, std::string_view key);

std::optional<std::string> load_api_key(store::Connection& db, std::string_view account);

}  // namespace accounts
