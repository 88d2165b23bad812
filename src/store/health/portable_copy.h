#pragma once

#include <filesystem>
#include <string>

// A copy of the workspace for another computer or user, encrypted with a password.
namespace health {

// Writes `Tavrel-DATE.tavrel-backup` to the folder and returns its path.
std::filesystem::path export_copy(const std::filesystem::path& workspace, const std::string& password,
                                  const std::filesystem::path& folder, const std::string& version);

// Removes unfinished exports of a killed process from the folder that the user chose.
void remove_unfinished_exports(const std::filesystem::path& profile);

// Adds the file to the profile's backups, sealed for this user, and returns its name there. Doesn't touch the
// workspace, which need not be open.
std::string import_copy(const std::filesystem::path& profile, const std::string& password,
                        const std::filesystem::path& file);

}  // namespace health
