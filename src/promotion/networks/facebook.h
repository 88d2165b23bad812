#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_facebook(const Posting& posting);
std::string post_facebook_story(const Posting& posting);
std::string check_facebook(store::Profile& profile, const Json& channel, const std::stop_token& stop);
Json read_facebook_statistics(const Json& channel);

// Uploads a picture to the Page without publishing it and returns its id as sent by Facebook. Instagram
// fetches pictures from there.
Json upload_to_page(const Posting& posting, const MediaItem& picture, const char* label);

}  // namespace networks
