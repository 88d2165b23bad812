#pragma once

#include <string>

#include "store/profile.h"

namespace publishing {

// Returns one of a post's media as a JPEG for the page. `media_id`: "post-17/0" is the first one of
// "post-17".
std::string post_picture(const store::Profile& profile, const std::string& media_id);

}  // namespace publishing
