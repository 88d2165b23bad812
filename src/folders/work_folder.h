#pragma once

#include <filesystem>
#include <string_view>

#include "store/connection.h"

namespace folders {

// Returns where a project's files are, without checking it: {path, source: "project" or "shared", projectId}.
// Null if neither the project nor the workspace has a folder.
Json folder_setting(store::Connection& db, std::string_view project);

// Returns the folder in which agents work for a project (empty: without one), after checking it: the
// project's own, otherwise its subfolder of the common folder, which is created if missing. The subfolder
// also replaces an own folder that agents may only read. If the folder is unavailable, fails with a message
// that tells the user what to do, and never uses another one.
std::filesystem::path work_folder(store::Connection& db, std::string_view project,
                                  const std::filesystem::path& profile_folder);

// Returns the folder from folder_setting() for runs that only read it, after checking it.
std::filesystem::path folder_for_reading(const Json& setting, const std::filesystem::path& profile_folder);

}  // namespace folders
