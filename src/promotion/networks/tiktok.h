#pragma once

#include "promotion/networks/requests.h"

namespace networks {

// Uploads the video to the account's inbox, where the user completes the post.
std::string post_to_tiktok(const Posting& posting);
std::string check_tiktok(store::Profile& profile, const Json& channel, const std::stop_token& stop);

}  // namespace networks
