#pragma once

#include <filesystem>
#include <string>

// A copy of the workspace for another computer or another user, under a password of the person's choice.
namespace health {

// Writes `Tavrel-DATE.tavrel-backup` into the folder and gives its path.
std::filesystem::path export_copy(const std::filesystem::path& workspace, const std::string& password,
                                  const std::filesystem::path& folder, const std::string& version);

// What an export that was killed has left in the folder that the person chose.
void remove_half_exports(const std::filesystem::path& profile);

// Makes it one of the profile's own copies, sealed for this user, and gives that one's name. The workspace
// itself is not touched and need not be open.
std::string import_copy(const std::filesystem::path& profile, const std::string& password,
                        const std::filesystem::path& file);

}  // namespace health
