#pragma once

#include <functional>
#include <unordered_map>

#include "store/connection.h"

namespace store {

// The row of a matching message for each conversation id, as found by find_matching_rows().
using MessageRows = std::unordered_map<std::string, std::int64_t>;

// Adds the member `found` to search results: the line that matches the query. It is missing if only the title
// matches. Reads whole conversations, so it needs a separate connection. Of long ones it reads the end, then
// asks `find_matching_rows` for earlier matches.
void add_snippets(
    Connection& reader, std::string_view query, Json& items,
    const std::function<MessageRows(const std::vector<std::string>& conversations)>& find_matching_rows);

}  // namespace store
