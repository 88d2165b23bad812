#pragma once

#include <string>

#include "promotion/publishing/post_media.h"

namespace publishing {

// Phones note in photos and videos where they were taken, and who shows their kitchen doesn't mean to tell
// where it is. Blanks that out in what is about to be sent. All else stays as it is and where it is: the
// picture, its colours, how it is turned, its author.
void forget_where_taken(const MediaItem& item);

// The same for the bytes of a whole photo, or of a video's part that describes it. False: nothing was noted.
bool forget_where_taken(std::string& bytes);

}  // namespace publishing
