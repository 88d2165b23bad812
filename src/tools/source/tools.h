#pragma once

#include <string>

#include "base/json.h"
#include "tools/source/project.h"

// Functions that answer the tools of the projects and work folder servers. `arguments` come from the agent
// and are not validated; the comments name those that a function uses.
namespace source {

std::string list_projects(const SharedFolders& shared);
std::string list_files(const SharedFolders& shared, const Json& arguments);    // uses project, path
std::string read_file(const SharedFolders& shared, const Json& arguments);     // uses project, path, offset
std::string search_files(const SharedFolders& shared, const Json& arguments);  // uses project, query

// Returns a required text argument. Fails with `missing`.
std::string_view required_text(const Json& arguments, std::string_view name, const char* missing);
Project requested_project(const SharedFolders& shared, const Json& arguments);

std::string local_time(std::int64_t seconds);  // "2024-01-31 09:05"

}  // namespace source
