#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Folders in which users keep the files of their projects. Each project has one below the files root, with
// the name that the project had when the folder was first needed.
namespace chat {

// Folder for files without a project. No project gets this name.
inline constexpr const char* other_files = "Ostatní";

std::filesystem::path files_root(store::Connection& db);

// Converts a project's name to a folder name that is valid on every system.
std::string folder_name(std::string_view name);

// Returns the folder names of all projects by id. Assigns names to those of `projects` that have none yet.
std::map<std::string, std::string> assign_folder_names(store::Connection& db,
                                                       const std::vector<store::Record>& projects);

// Returns the project's folder, which may not exist yet. Fails with "Project not found".
std::filesystem::path project_folder(store::Connection& db, std::string_view project);

}  // namespace chat
