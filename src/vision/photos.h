#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// Pictures from the web for boards.
namespace vision {

// Returns free photos for the query, each with its author and license.
Json search_photo_service(std::string_view query);

// Returns small versions of the pictures as data URLs, by address. Omits those that can't be shown.
Json preview_picture_addresses(std::vector<std::string> urls);

// Downloads the picture of a card that is `unloaded`, when the user presses "Load the picture".
Json load_card_picture(const store::Profile& profile, std::string_view board, std::string_view id);

// Adds a card for each picture in `urls`. Returns {added: cards, failed: number}.
Json import_board_images(const store::Profile& profile, std::string_view board, const Json& request);

}  // namespace vision
