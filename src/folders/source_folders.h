#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Setting `agent-folders`: the subfolders of a folder that the user lets agents read.
namespace folders {

// Returns the setting for this choice. An empty base revokes it.
Json choose_source_folders(const std::string& base, const std::vector<std::string>& names);

// Returns all subfolders of the base, with what the user needs to choose. `setting` may be null.
Json list_source_folders(const Json& setting, const std::string& base);

}  // namespace folders
