#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace store {

// A project's work folder is found by its `workSlug`, which never changes once the project is stored.
std::string new_work_slug(const Json& project, std::string_view id);

// Fails with "The project's saved work folder identifier is invalid; no fallback was used".
std::string saved_work_slug(const Json& stored_project);

}  // namespace store
