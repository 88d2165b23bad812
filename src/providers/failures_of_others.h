#pragma once

#include <string_view>

namespace providers {

// Many failures of a run repeat what an agent program or a service said, which may come from the person's own
// texts. Gives where that begins in the sentence; npos when all of it is ours. Whoever writes such a sentence
// adds its beginning to the list.
std::size_t find_others_words(std::string_view failure);

}  // namespace providers
