#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace knowledge {

// Splits a text into passages of about 1200 characters at most, so that an agent can be given single ones.
// They end between lines, in a long line between sentences, and within a sentence only if it is too long
// itself.
std::vector<std::string> split_into_passages(std::string_view text);

}  // namespace knowledge
