#pragma once

#include <string_view>

namespace store {

// How hard an agent thinks, the least first: as a person chooses it, and as accounts say it of their models.
inline constexpr std::string_view efforts[] = {"low", "medium", "high", "xhigh", "max", "ultra"};

}  // namespace store
