#pragma once

#include <filesystem>

namespace browser {

// Puts what was fetched into the folder under that name, or under one like it that nobody else has. Gives the
// file; fails with the system's reason.
std::filesystem::path keep_download(const std::filesystem::path& fetched, const std::filesystem::path& folder,
                                    std::string_view name);

}  // namespace browser
