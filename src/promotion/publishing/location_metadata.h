#pragma once

#include <string>

#include "promotion/publishing/post_media.h"

namespace publishing {

// Removes the location from a photo or video before it is sent. Phones store it in the file, and users rarely
// want to publish it. Picture, colors, orientation and author stay the same and in their place.
void remove_location(const MediaItem& item);

// Like the function above, for the content of a whole photo, or for the part of a video that describes it.
// Returns false if there was no location.
bool remove_location(std::string& bytes);

}  // namespace publishing
