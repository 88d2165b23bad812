#pragma once

#include <filesystem>
#include <memory>

#include "store/health/temporary_file.h"

namespace health {

// Copies the workspace with a new first page, or with only its 100-byte header replaced. The first page of a
// database describes its layout and where each table begins. If it is damaged, all other pages can still be
// read this way.
enum class FirstPage { header, whole };
std::unique_ptr<TemporaryFile> copy_with_new_first_page(const std::filesystem::path& profile, FirstPage part);

}  // namespace health
