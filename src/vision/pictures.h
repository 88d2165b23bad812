#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// Storage for the pictures of all boards, in one folder of the profile. Each picture has a unique name, to
// which cards refer, and is never changed.
namespace vision {

inline constexpr std::size_t max_picture_bytes = 10 << 20;

// Path at which the page loads pictures; the name follows.
inline constexpr std::string_view picture_url_prefix = "/bridge/board/";

// Stores a picture and returns its name. Fails with a message if it can't be kept.
std::string store_board_picture(const std::filesystem::path& profile, std::string_view bytes);
// Like store_board_picture(), for a file of the user. One that exceeds the size limit is stored as a smaller
// JPEG.
std::string store_picture_file(const std::filesystem::path& profile, const std::filesystem::path& file);

// Returns the files that the user has dropped, with folders replaced by the pictures in them.
std::vector<std::string> expand_dropped_folders(const std::vector<std::string>& dropped);

// Each picture has two smaller copies: the thumbnail for agents, and the small one for the page.
std::string picture_thumbnail_name(std::string_view picture);
std::string small_picture_name(std::string_view picture);

// Returns a picture or copy by its name. Creates a missing small copy.
std::optional<std::string> read_board_picture(const std::filesystem::path& profile, std::string_view name);

// Adds the picture and its colors to the fields of a card.
Json build_image_card(const std::filesystem::path& profile, std::string_view picture, Json fields);

// Adds `src` and `thumb`, the paths of the picture and of the copy for agents. Restores a removed picture
// if a restored backup of the workspace contains its card.
Json card_with_picture_paths(Json card, const std::filesystem::path& profile);

// Removes those pictures that are no longer on any board. Call it with the workspace lock held, so that no
// card starts to use one meanwhile.
void release_orphan_pictures(store::Connection& db, const std::filesystem::path& profile,
                             const std::vector<std::string>& names);

// Removes pictures that never got a card, because the app was killed. Skips those of the last day, which may
// still get one.
void release_leftover_pictures(store::Connection& db, const std::filesystem::path& profile);

}  // namespace vision
