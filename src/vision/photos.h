#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// Pictures that boards take from the web.
namespace vision {

// Free photos that show it, each with its author and licence.
Json search_photo_service(std::string_view query);

// Small pictures of those behind the addresses, as data addresses; without those that cannot be shown.
Json preview_picture_addresses(std::vector<std::string> addresses);

// The person has pressed "Load the picture" on a card that is `unloaded`.
Json load_picture_of_card(const store::Profile& profile, std::string_view board, std::string_view id);

// Adds a card for each picture behind `urls`. Gives {added: cards, failed: a number}.
Json import_board_images(const store::Profile& profile, std::string_view board, const Json& request);

}  // namespace vision
