#pragma once

#include <optional>

#include "store/records.h"

namespace store {

// Records hold pictures as data addresses, megabytes of text each. The page gets an address of the program
// instead, from which it loads the picture as a file. It changes with the picture.
inline constexpr std::string_view picture_address = "/bridge/picture/";

bool is_picture(std::string_view text);  // a data address of a PNG, JPEG, WebP or GIF

Record with_addresses(Table table, const Record& record);

// The other way round, for a record that comes back from the page. A picture that is gone by now is missing.
Json with_pictures(Connection& db, Json record);

// The data address that stands for that address; nothing when there is no such picture.
std::optional<std::string> find_picture(Connection& db, std::string_view address);

struct Picture {
    std::string type;
    std::string bytes;
};
std::optional<Picture> read_picture(std::string_view data_address);

}  // namespace store
