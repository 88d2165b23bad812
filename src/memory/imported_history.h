#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace memory {

struct HistorySection {
    std::string section;  // prompt section that starts with a line break; empty if nothing was found
    std::size_t count = 0;
};

// Returns passages that match the request from chats imported into the project, except from `conversation`
// itself.
HistorySection imported_history(store::Connection& db, std::string_view project, std::string_view request,
                                std::string_view conversation);

}  // namespace memory
