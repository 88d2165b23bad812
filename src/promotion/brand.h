#pragma once

#include "store/records.h"

namespace promotion {

// Returns a project's brand, as far as it is known: {colors, font, language, tone, hashtags, logoAsset,
// logoPosition}.
store::Record load_brand(store::Connection& db, std::string_view project);  // null if there is none

// Changes the given members and returns the brand. The logo must be a picture from the project's library.
Json change_brand(store::Connection& db, std::string_view project, const Json& changes);

// Fails unless the picture is in the project's library.
void check_logo(store::Connection& db, std::string_view project, std::string_view picture);

}  // namespace promotion
