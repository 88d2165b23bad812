#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace memory {

struct Passages {
    std::string section;  // for a prompt; empty without any. Starts with a line break
    std::size_t count = 0;
};

// What was said about a request in chats that were imported into its project, but not in its own
// conversation.
Passages imported_history(store::Connection& db, std::string_view project, std::string_view request,
                          std::string_view conversation);

}  // namespace memory
