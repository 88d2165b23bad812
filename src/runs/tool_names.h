#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace runs {

// The full names of the app's own tools on these servers, for an agent session's list of allowed tools.
std::vector<std::string> list_tool_names(const std::vector<std::string>& servers, bool read_only);

// Those of the named folders that hold anything but hidden entries.
std::vector<std::string> filled_setup_folders(const std::filesystem::path& base,
                                              const std::vector<std::string>& names);

}  // namespace runs
