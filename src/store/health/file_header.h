#pragma once

#include <filesystem>
#include <memory>

#include "store/health/temporary_file.h"

namespace health {

// The first bytes of a database tell how it is laid out. Where they were overwritten, all else can still be
// read under new ones: this gives such a copy of the workspace, or nothing where its own are there.
std::unique_ptr<TemporaryFile> copy_with_new_header(const std::filesystem::path& profile);

}  // namespace health
