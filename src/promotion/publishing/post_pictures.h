#pragma once

#include <string>

#include "store/profile.h"

namespace publishing {

// How the page shows one of a post's pictures and videos, as a JPEG: "post-17/0" is the first one of that
// post.
std::string picture_of_post(const store::Profile& profile, const std::string& place);

}  // namespace publishing
