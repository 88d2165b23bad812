#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Which folders may hold agents' working files. Every refusal is a sentence for the user; nothing is changed.
namespace folders {

// The whole path of a folder as people write it: "~/src/shop" lies in their home.
std::string whole_path(std::string_view written);

// The folder with all links resolved. It may not exist yet, its parent must.
std::filesystem::path check_folder_candidate(std::string_view folder,
                                             const std::filesystem::path& profile_folder);

// The check before any agent works in a folder: one that was fine when it was chosen may have changed since.
std::filesystem::path approved_folder(std::string_view folder, const std::filesystem::path& profile_folder);

}  // namespace folders
