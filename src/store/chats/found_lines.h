#pragma once

#include "store/connection.h"

namespace store {

// Adds `found` to the items of a search: the piece of the conversation in which the words stand. Where only
// the title has them there is none. Reads whole conversations, so it wants a connection of its own.
void add_found_lines(Connection& reader, std::string_view query, Json& items);

}  // namespace store
