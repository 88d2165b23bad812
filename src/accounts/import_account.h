#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace accounts {

// The id of the account to which imported chats of a provider ("openai", "gemini", "anthropic") belong: the
// one of earlier imports, else the first one of that provider. Where there is none, it is made and can hold
// imported history only.
std::string account_for_import(store::Connection& db, std::string_view provider);

}  // namespace accounts
