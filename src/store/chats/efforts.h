#pragma once

#include <string_view>

namespace store {

// Levels of reasoning effort, lowest first, as users choose them and accounts report them for their models.
inline constexpr std::string_view efforts[] = {"low", "medium", "high", "xhigh", "max", "ultra"};

}  // namespace store
