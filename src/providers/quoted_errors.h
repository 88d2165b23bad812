#pragma once

#include <string_view>

namespace providers {

// Returns the position at which a run's error message begins to quote an agent program or service, npos if it
// doesn't. The quoted text may contain the user's data. If you add a message with such a quote, add the words
// before it to the list in the source file.
std::size_t find_quoted_error(std::string_view failure);

}  // namespace providers
