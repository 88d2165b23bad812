#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace store {

// Returns a new `workSlug`, by which the project's work folder is found. It never changes once the project is
// stored.
std::string new_work_slug(const Json& project, std::string_view id);

// Returns the slug of a stored project. Fails with "The project's saved work folder identifier is invalid; no
// fallback was used".
std::string saved_work_slug(const Json& stored_project);

}  // namespace store
