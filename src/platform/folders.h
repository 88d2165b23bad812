#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace platform {

// HOME, or what the user database says where the environment was stripped.
std::filesystem::path home_folder();

// Where programs keep a user's data: XDG_DATA_HOME, or ~/.local/share.
std::filesystem::path data_folder();

// Where the user keeps documents, whatever it is called in their language; nothing when there is none.
std::optional<std::filesystem::path> documents_folder();

// The same for what comes from the network. It may have yet to be made.
std::filesystem::path downloads_folder();

// "ext4", "nfs4", "fuse.sshfs"; empty when it is not known.
std::string file_system_of(const std::filesystem::path& path);

// The value of an environment variable; unset and empty are the same.
std::optional<std::string> environment(const char* name);

// The running program's own file, read once at the start.
const std::filesystem::path& own_program();

// The first file of that name on the search path that can be executed.
std::optional<std::filesystem::path> find_program(const std::string& name);
std::optional<std::filesystem::path> find_program(const std::string& name, const std::string& search_path);

// Where installers put a person's programs. The search path of a desktop session often lacks these.
std::vector<std::filesystem::path> installers_folders();

// The search path with the folder of Node.js, which scripts of its packages need, wherever that is installed.
std::string search_path_with_node();

}  // namespace platform
