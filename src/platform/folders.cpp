#include "platform/folders.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/login_shell.h"

namespace platform {

namespace {

// Reads an entry of user-dirs.dirs, such as XDG_DOCUMENTS_DIR="$HOME/Dokumenty".
std::optional<std::string> listed_folder(const std::filesystem::path& list, std::string_view name) {
    std::string start{name};
    start += "=\"";
    std::ifstream file{list};
    for (std::string line; std::getline(file, line);) {
        const std::size_t end = line.rfind('"');
        if (line.starts_with(start) && end > start.size())
            return line.substr(start.size(), end - start.size());
    }
    return std::nullopt;
}

std::filesystem::path xdg_user_folder(const char* name, const char* default_name) {
    const std::filesystem::path home = home_folder();
    const std::filesystem::path settings = environment("XDG_CONFIG_HOME").value_or(home / ".config");
    const std::filesystem::path folder = base::replace_all(
        listed_folder(settings / "user-dirs.dirs", name).value_or(""), "$HOME", home.string());
    // The home folder itself as the value means that the user wants no such folder.
    std::error_code error;
    const bool is_there = folder.is_absolute() && !std::filesystem::equivalent(folder, home, error);
    return is_there ? folder : home / default_name;
}

std::string search_path() {
    return user_environment_variable("PATH").value_or("/usr/local/bin:/usr/bin:/bin");
}

}  // namespace

std::optional<std::string> environment(const char* name) {
    const char* const value = std::getenv(name);
    if (!value || !*value) return std::nullopt;
    return value;
}

std::filesystem::path home_folder() {
    if (const auto home = environment("HOME")) return *home;
    passwd entry{};
    passwd* found = nullptr;
    char buffer[4096];
    if (::getpwuid_r(::getuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found) {
        throw Failure{"The home folder is unknown"};
    }
    return found->pw_dir;
}

std::filesystem::path data_folder() {
    const auto folder = environment("XDG_DATA_HOME");
    if (folder && folder->starts_with('/')) return *folder;
    return home_folder() / ".local" / "share";
}

std::optional<std::filesystem::path> documents_folder() {
    const std::filesystem::path folder = xdg_user_folder("XDG_DOCUMENTS_DIR", "Documents");
    std::error_code error;
    return std::filesystem::is_directory(folder, error) ? std::optional{folder} : std::nullopt;
}

std::filesystem::path downloads_folder() {
    return xdg_user_folder("XDG_DOWNLOAD_DIR", "Downloads");
}

std::string file_system_of(const std::filesystem::path& path) {
    struct statx status {};
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_MNT_ID, &status) != 0 || !(status.stx_mask & STATX_MNT_ID))
        return "";
    // Lines look like "36 35 98:0 /root /mnt rw,noatime master:1 - ext4 /dev/sda1 rw".
    const std::string start = std::to_string(status.stx_mnt_id) + " ";
    std::ifstream mounts{"/proc/self/mountinfo"};
    for (std::string line; std::getline(mounts, line);) {
        const std::size_t separator = line.find(" - ");
        if (!line.starts_with(start) || separator == std::string::npos) continue;
        const std::size_t name = separator + 3;
        return line.substr(name, line.find(' ', name) - name);
    }
    return "";
}

const std::filesystem::path& executable_path() {
    static const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    return program;
}

std::optional<std::filesystem::path> find_program(const std::string& name) {
    return find_program(name, search_path());
}

std::optional<std::filesystem::path> find_program(const std::string& name, const std::string& search_path) {
    for (const std::string_view folder : base::split(search_path, ':')) {
        if (!folder.starts_with('/')) continue;
        const auto candidate = std::filesystem::path{folder} / name;
        struct stat status {};
        const bool is_file = ::stat(candidate.c_str(), &status) == 0 && S_ISREG(status.st_mode);
        if (is_file && ::access(candidate.c_str(), X_OK) == 0) return candidate;
    }
    return std::nullopt;
}

std::vector<std::filesystem::path> installer_folders() {
    const std::filesystem::path home = home_folder();
    std::vector<std::filesystem::path> folders;
    for (const char* const folder :
         {".local/bin", ".claude/local", ".opencode/bin", ".npm-global/bin", ".bun/bin"})
        folders.push_back(home / folder);
    for (const std::filesystem::path& versions :
         {home / ".nvm/versions/node", home / ".volta/tools/image/node", home / ".asdf/installs/nodejs",
          home / ".asdf/installs/python", data_folder() / "mise/installs/node",
          data_folder() / "mise/installs/python"}) {
        std::vector<std::filesystem::path> installed = base::entries_of(versions);
        std::ranges::sort(installed, [](const auto& one, const auto& other) {
            return ::strverscmp(one.c_str(), other.c_str()) > 0;
        });
        for (const std::filesystem::path& version : installed)
            folders.push_back(version / "bin");
    }
    folders.push_back(home / ".volta/bin");
    return folders;
}

std::string search_path_with_node() {
    const std::string path = search_path();
    if (find_program("node")) return path;
    std::filesystem::file_time_type newest{};
    std::string found;
    for (const std::filesystem::path& folder : installer_folders()) {
        std::error_code error;
        const auto changed = std::filesystem::last_write_time(folder / "node", error);
        if (error || (!found.empty() && changed < newest)) continue;
        newest = changed;
        found = folder.string();
    }
    return found.empty() ? path : path + ':' + found;
}

}  // namespace platform
