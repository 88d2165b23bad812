#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace knowledge {

// Pieces of about 1200 characters at most, small enough to hand to an agent one by one. They end between
// lines, in a long line between sentences, and within a sentence only when that alone is too long.
std::vector<std::string> split_into_passages(std::string_view text);

}  // namespace knowledge
