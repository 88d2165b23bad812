#pragma once

#include <span>

#include "promotion/media_store.h"
#include "promotion/publishing/network.h"

// Implementations of the networks that posts can go to.
namespace networks {

std::span<const publishing::Network> all();

// Returns statistics of a channel's latest posts, whoever published them.
Json read_post_statistics(const promotion::WorkspaceAccess& workspace, const Json& channel);

}  // namespace networks
