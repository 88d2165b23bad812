#pragma once

#include <string>

#include "store/profile.h"

namespace publishing {

// Returns one of a post's media as a JPEG for the page. `place`: "post-17/0" is the first one of "post-17".
std::string picture_of_post(const store::Profile& profile, const std::string& place);

}  // namespace publishing
