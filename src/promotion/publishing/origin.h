#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Cameras write into their files where and when they were made, and with whose device. Nobody who sees a post
// has to know that.
namespace publishing {

// The same photo without it (JPEG, PNG, WebP); what is none stays as it is. Its pixels are not touched, and
// it stands as upright as before.
std::string without_origin(std::string_view photo);

// The same for an MP4 or MOV file of that size, in its place.
void remove_origin(int video, std::uint64_t size);

}  // namespace publishing
