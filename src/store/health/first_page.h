#pragma once

#include <filesystem>
#include <memory>

#include "store/health/temporary_file.h"

namespace health {

// The first page of a database tells how it is laid out, and where each table begins. Where it is damaged,
// all else can still be read under a new one, or under a new header of a hundred bytes: this gives such a
// copy of the workspace.
enum class FirstPage { header, whole };
std::unique_ptr<TemporaryFile> copy_with_new_first_page(const std::filesystem::path& profile, FirstPage part);

}  // namespace health
