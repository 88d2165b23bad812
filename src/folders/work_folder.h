#pragma once

#include <filesystem>
#include <string_view>

#include "store/connection.h"

namespace folders {

// Where a project's files are: {path, source: "project" or "shared", projectId}, or null when neither the
// project nor the workspace has a folder. Not checked.
Json folder_setting(store::Connection& db, std::string_view project);

// The folder in which agents work for a project (empty: for none), checked and made when it is missing. Never
// falls back to another one: fails with what the user has to do.
std::filesystem::path work_folder(store::Connection& db, std::string_view project,
                                  const std::filesystem::path& profile_folder);

// The folder of that setting for runs that only read it, checked.
std::filesystem::path read_folder(const Json& setting, const std::filesystem::path& profile_folder);

}  // namespace folders
