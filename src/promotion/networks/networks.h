#pragma once

#include <span>

#include "promotion/media_store.h"
#include "promotion/publishing/network.h"

// What talks to each network that posts go to.
namespace networks {

std::span<const publishing::Network> all();

// How the latest posts of a channel did, whoever posted them.
Json read_results(const promotion::Library& library, const Json& channel);

}  // namespace networks
