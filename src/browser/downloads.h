#pragma once

#include <filesystem>

namespace browser {

// Moves a downloaded file into the folder, under this name or a similar one that is free. Returns the new
// path; fails with the system's error message.
std::filesystem::path save_download(const std::filesystem::path& downloaded,
                                    const std::filesystem::path& folder, std::string_view name);

}  // namespace browser
