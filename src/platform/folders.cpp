#include "platform/folders.h"

#include <cstdlib>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"

namespace platform {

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

const std::filesystem::path& own_program() {
    static const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    return program;
}

std::optional<std::filesystem::path> find_program(const std::string& name) {
    const std::string folders = environment("PATH").value_or("/usr/local/bin:/usr/bin:/bin");
    for (const std::string_view folder : base::split(folders, ':')) {
        if (!folder.starts_with('/')) continue;
        const auto candidate = std::filesystem::path{folder} / name;
        struct stat status {};
        const bool is_file = ::stat(candidate.c_str(), &status) == 0 && S_ISREG(status.st_mode);
        if (is_file && ::access(candidate.c_str(), X_OK) == 0) return candidate;
    }
    return std::nullopt;
}

}  // namespace platform
