#pragma once

#include <functional>

#include "promotion/networks/requests.h"

namespace networks {

// What Instagram publishes is a container first, which it prepares for a while; one that isn't ready is
// refused. Asks for its status until there is another than "IN_PROGRESS", and gives it; for a minute and a
// half at most.
std::string wait_for_container(const std::function<Json()>& ask, const std::stop_token& stop);

// The post's one video, as "REELS" with its text, or as "STORIES" without. Gives the address of the post.
std::string publish_video(const Posting& posting, const char* kind);

}  // namespace networks
