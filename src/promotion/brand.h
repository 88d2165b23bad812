#pragma once

#include "store/records.h"

namespace promotion {

// How a project looks and speaks: {colors, font, language, tone, hashtags, logoAsset, logoPosition}, as far
// as it is known.
store::Record load_brand(store::Connection& db, std::string_view project);  // null: nothing is known

// Changes what is given and keeps the rest. The logo is a picture of the project's library.
Json change_brand(store::Connection& db, std::string_view project, const Json& changes);

// Fails unless it is one.
void check_logo(store::Connection& db, std::string_view project, std::string_view picture);

}  // namespace promotion
