#pragma once

#include <string>

#include "base/json.h"
#include "tools/source/project.h"

// Functions that answer the tools of the projects and work folder servers. `arguments` come from the agent
// and are not validated; the comments name those that a function uses.
namespace source {

std::string list_projects(const OpenedFolders& opened);
std::string list_files(const OpenedFolders& opened, const Json& arguments);    // uses project, path
std::string read_file(const OpenedFolders& opened, const Json& arguments);     // uses project, path, offset
std::string search_files(const OpenedFolders& opened, const Json& arguments);  // uses project, query

// Returns a required text argument. Fails with `missing`.
std::string_view asked(const Json& arguments, std::string_view name, const char* missing);
Project asked_project(const OpenedFolders& opened, const Json& arguments);

std::string local_time(std::int64_t seconds);  // "2024-01-31 09:05"

}  // namespace source
