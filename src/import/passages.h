#pragma once

#include "runs/preparation_steps.h"

namespace imports {

// What was said about the request in chats that were imported into its project, as a section of its context;
// only where the request asks for it.
void add_imported_history(runs::Preparation& preparation);

struct Passages {
    std::string section;  // empty without any
    std::size_t count = 0;
};
Passages find_passages(store::Connection& db, std::string_view project, std::string_view request,
                       std::string_view conversation);

}  // namespace imports
