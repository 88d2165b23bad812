#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace accounts {

// Returns the id of the account for imported chats of a provider ("openai", "gemini", "anthropic"): that of
// earlier imports, otherwise the provider's first account. If there is none, creates one that can only hold
// imported history.
std::string account_for_import(store::Connection& db, std::string_view provider);

}  // namespace accounts
