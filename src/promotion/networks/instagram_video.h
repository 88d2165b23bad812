#pragma once

#include <functional>

#include "promotion/networks/requests.h"

namespace networks {

// Instagram prepares each post in a container and refuses to publish it before it is ready. Requests the
// status until it is no longer "IN_PROGRESS", for at most 90 seconds, and returns it.
std::string wait_for_container(const std::function<Json()>& read_status, const std::stop_token& stop);

// Publishes the post's only video, as "REELS" with its text or as "STORIES" without. Returns its address.
std::string publish_video(const Posting& posting, const char* kind);

}  // namespace networks
