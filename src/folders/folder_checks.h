#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Checks folders for agents' working files without changing anything. Failures are messages for the user.
namespace folders {

// Returns the path with a leading "~" replaced by the user's home folder.
std::string expand_tilde(std::string_view written);

// Returns the folder with all links resolved. It may not exist yet, but its parent has to.
std::filesystem::path check_folder_candidate(std::string_view folder,
                                             const std::filesystem::path& profile_folder);

// Repeats the check before an agent works in the folder, which may have changed since it was chosen.
std::filesystem::path approved_folder(std::string_view folder, const std::filesystem::path& profile_folder);

}  // namespace folders
