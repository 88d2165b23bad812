#pragma once

#include "store/connection.h"

namespace chat {

// Fails with the sentence of the first member of an agent that is not as it must be.
void check_agent(store::Connection& db, const Json& agent);

// Whether `image` is a picture as a data address of one of the kinds that the front end shows.
bool is_image_data(std::string_view image);

}  // namespace chat
