#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "store/connection.h"

// The common folder that the user has approved for agents' working files. Projects without a folder of their
// own use a subfolder.
namespace folders {

// Returns the chosen folder and whether it still exists.
Json common_folder_status(store::Connection& db, const std::filesystem::path& profile_folder);

// Returns what choosing this folder would change, with a digest of everything that this depends on.
Json preview_common_folder(store::Connection& db, const std::filesystem::path& profile_folder,
                           std::string_view folder);

// Saves a choice that was previewed and confirmed, after a test file could be written to the folder. Returns
// the setting.
Json apply_common_folder(store::Connection& db, const std::filesystem::path& profile_folder,
                         std::string_view folder, std::string_view digest, bool confirmed);

// Returns the chosen folder. If there is none yet, creates `Tavrel` in the user's documents or home folder
// and chooses that. Returns nullopt if this fails.
std::optional<std::string> common_folder(store::Connection& db, const std::filesystem::path& profile_folder);

// Returns the replacement for the user's documents folder in a test profile, nullopt in a normal one.
std::optional<std::filesystem::path> test_profile_folder();

}  // namespace folders
