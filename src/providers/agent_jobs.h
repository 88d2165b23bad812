#pragma once

#include <filesystem>
#include <vector>

#include "base/background.h"

// Agent programs leave job folders behind in their homes. One in which nothing was written for a quarter of
// an hour is stale.
namespace providers {

// The regular files at or below a path, at most seven levels down; links are followed.
std::vector<std::filesystem::path> list_files_under(const std::filesystem::path& path);

// Removes what has become stale of the job folders that are there when this is called. To be called before
// the first run: a folder that comes later may belong to work that is merely silent.
base::Background::Work job_sweep(const std::filesystem::path& profile_folder);

}  // namespace providers
