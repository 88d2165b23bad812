#pragma once

#include <span>

#include "promotion/publishing/network.h"

// What talks to each network that posts go to.
namespace networks {

std::span<const publishing::Network> all();

}  // namespace networks
