#pragma once

#include <string>

#include "store/connection.h"

namespace store {

// The project in which an agent works; empty where it has none.
std::string first_project(const Json& agent);

// Whether it works on posts, pictures and videos: as the person has said, else when it may publish anywhere
// but by mail.
bool does_promotion(Connection& db, const Json& agent);

}  // namespace store
