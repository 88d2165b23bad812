#pragma once

#include <functional>
#include <unordered_map>

#include "store/connection.h"

namespace store {

// Where a message with the words stands in the table, by its conversation: find_places().
using Places = std::unordered_map<std::string, std::int64_t>;

// Adds `found` to the items of a search: the piece of the conversation in which the words stand. Where only
// the title has them there is none. Reads whole conversations, so it wants a connection of its own; of long
// ones it reads the end, and asks where else to look.
void add_found_lines(Connection& reader, std::string_view query, Json& items,
                     const std::function<Places(const std::vector<std::string>& conversations)>& find_places);

}  // namespace store
