#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace platform {

// Returns HOME, or the home folder in the user database if HOME is unset.
std::filesystem::path home_folder();

// Returns the folder in which programs keep a user's data: XDG_DATA_HOME or ~/.local/share.
std::filesystem::path data_folder();

// Returns the user's documents folder, whose name depends on the language. nullopt if it doesn't exist.
std::optional<std::filesystem::path> documents_folder();

// Returns the user's downloads folder, which may not exist yet.
std::filesystem::path downloads_folder();

// Returns the type of the file system, such as "ext4", "nfs4" or "fuse.sshfs"; empty if unknown.
std::string file_system_of(const std::filesystem::path& path);

// Returns an environment variable of this process, nullopt if it is unset or empty.
std::optional<std::string> environment(const char* name);

// Path of the running executable, read once.
const std::filesystem::path& executable_path();

// Returns the first executable file with this name in `search_path`, by default the PATH of the user's shell.
std::optional<std::filesystem::path> find_program(const std::string& name);
std::optional<std::filesystem::path> find_program(const std::string& name, const std::string& search_path);

// Folders in which installers put a user's programs. The PATH of a desktop session often lacks them.
std::vector<std::filesystem::path> installer_folders();

// Returns the PATH with the folder of Node.js appended if it is missing. Scripts of npm packages need it.
std::string search_path_with_node();

}  // namespace platform
