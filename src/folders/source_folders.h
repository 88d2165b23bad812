#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// The user lets agents look into some of the folders below one: the setting `agent-folders`.
namespace folders {

// The setting with that choice; an empty base takes it back.
Json choose_source_folders(const std::string& base, const std::vector<std::string>& names);

// All folders below the base with what the person needs to choose. `setting` may be null.
Json list_source_folders(const Json& setting, const std::string& base);

}  // namespace folders
