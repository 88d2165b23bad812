#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_facebook(const Posting& posting);
std::string post_facebook_story(const Posting& posting);
std::string check_facebook(store::Profile& profile, const Json& channel, const std::stop_token& stop);
Json facebook_results(const Json& channel);

// Puts a picture on the Page without showing it and gives its id, as Facebook says it. Instagram takes
// pictures from there.
Json upload_to_page(const Posting& posting, const MediaItem& picture, const char* label);

}  // namespace networks
