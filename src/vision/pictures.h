#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// The pictures of all boards lie in one folder of the profile. Cards name them; each is written once, under a
// name of its own, and is never changed.
namespace vision {

inline constexpr std::size_t largest_picture = 10 << 20;

// Where the page finds them: what follows is a name.
inline constexpr std::string_view picture_address = "/bridge/board/";

// Gives its name. Fails with the sentence that says why it cannot be kept.
std::string store_board_picture(const std::filesystem::path& profile, std::string_view bytes);
// A file of the person's. Photos are often larger than boards take them: those come in as a smaller JPEG.
std::string store_picture_file(const std::filesystem::path& profile, const std::filesystem::path& file);

// What a person drops: in the place of a folder stand the pictures in it.
std::vector<std::string> picture_files(const std::vector<std::string>& dropped);

// Two smaller copies lie beside each: one for agents, and one that the page shows on the board.
std::string picture_thumbnail_name(std::string_view picture);
std::string small_picture_name(std::string_view picture);

// A picture or copy by its name. The small one is made when somebody first asks for it and it is missing.
std::optional<std::string> read_board_picture(const std::filesystem::path& profile, std::string_view name);

// The fields of a card that shows the picture.
Json build_image_card(const std::filesystem::path& profile, std::string_view picture, Json fields);

// With `src` and `thumb`, the paths of its picture and of the copy for agents. A picture that was removed
// since comes back with a card of an older workspace.
Json card_with_picture_paths(Json card, const std::filesystem::path& profile);

// Removes those that stand on no board any more. Under the lock, so that no card takes one up meanwhile.
void release_orphan_pictures(store::Connection& db, const std::filesystem::path& profile,
                             const std::vector<std::string>& names);

// The same for those whose cards never came, because the app was killed in between. One of today may still
// get its card.
void release_left_pictures(store::Connection& db, const std::filesystem::path& profile);

}  // namespace vision
