#pragma once

#include <filesystem>
#include <memory>

#include "store/health/temporary_file.h"

namespace health {

// The first page of a database tells how it is laid out, and where each table begins. Where it was
// overwritten, all else can still be read under a new one: this gives such a copy of the workspace, or
// nothing where its own is good.
std::unique_ptr<TemporaryFile> copy_with_new_first_page(const std::filesystem::path& profile);

}  // namespace health
