#pragma once

#include <optional>

#include "store/records.h"

namespace store {

// Records contain pictures as data URLs, megabytes of text each. The page gets a URL of the program instead,
// from which it loads the picture as a file. The URL changes with the picture.
inline constexpr std::string_view picture_url_prefix = "/bridge/picture/";

bool is_picture(std::string_view text);  // a data URL of a PNG, JPEG, WebP or GIF

Record with_picture_urls(Table table, const Record& record);

// Puts the data URLs back into a record that the page sends. Removes members whose picture no longer exists.
Json with_picture_data(Connection& db, Json record);

// Returns the data URL for a URL of the program, nullopt if there is no such picture.
std::optional<std::string> find_picture(Connection& db, std::string_view url);

struct Picture {
    std::string type;
    std::string bytes;
};
std::optional<Picture> read_picture(std::string_view data_url);

}  // namespace store
