#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "store/connection.h"

// The one folder that the user approves for agents' working files; projects without a folder of their own
// work below it.
namespace folders {

// Which folder is chosen, and whether it is still there.
Json common_folder_status(store::Connection& db, const std::filesystem::path& profile_folder);

// What choosing this folder would change, with a digest of all that it depends on.
Json preview_common_folder(store::Connection& db, const std::filesystem::path& profile_folder,
                           std::string_view folder);

// Only what was previewed and confirmed is applied, and only after a file could be written there. Gives the
// stored setting.
Json apply_common_folder(store::Connection& db, const std::filesystem::path& profile_folder,
                         std::string_view folder, std::string_view digest, bool confirmed);

// The chosen folder. Where none was chosen yet, `Tavrel` among the user's documents, else in the home, is set
// up; nothing when that is impossible.
std::optional<std::string> common_folder(store::Connection& db, const std::filesystem::path& profile_folder);

// Stands for the user's documents in a profile for trying things out; nothing in any other.
std::optional<std::filesystem::path> folder_for_trials();

}  // namespace folders
