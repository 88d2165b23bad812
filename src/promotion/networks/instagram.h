#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_instagram(const Posting& posting);
std::string post_instagram_story(const Posting& posting);
std::string check_instagram(store::Profile& profile, const Json& channel, const std::stop_token& stop);
Json read_instagram_statistics(const Json& channel);

}  // namespace networks
