#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Where people keep the files of their projects: one folder for each below the files root, under the name
// that the project had when it first needed one.
namespace chat {

// Its place holds what belongs to no project, so no project gets this name.
inline constexpr const char* other_files = "Ostatní";

std::filesystem::path files_root(store::Connection& db);

// A project's name as a folder can have it on every system.
std::string folder_name(std::string_view name);

// The folder names of all projects by their ids. Those of `projects` without one get theirs.
std::map<std::string, std::string> name_folders(store::Connection& db,
                                                const std::vector<store::Record>& projects);

// Fails with "Project not found". The folder may not be there yet.
std::filesystem::path project_folder(store::Connection& db, std::string_view project);

}  // namespace chat
