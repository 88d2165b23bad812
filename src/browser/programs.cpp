#include "browser/programs.h"

#include <charconv>
#include <csignal>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "platform/folders.h"
#include "platform/servers.h"

namespace browser {

namespace {

namespace fs = std::filesystem;

constexpr const char* names[] = {"google-chrome",    "google-chrome-stable", "chromium",
                                 "chromium-browser", "microsoft-edge",       "microsoft-edge-stable"};
constexpr const char* vendors_folders = "/opt/google/chrome:/opt/microsoft/msedge";

}  // namespace

std::optional<fs::path> find_browser_executable() {
    for (const char* const name : names)
        if (const auto found = platform::find_program(name)) return found;
    for (const char* const name : {"chrome", "msedge"})
        if (const auto found = platform::find_program(name, vendors_folders)) return found;
    return std::nullopt;
}

fs::path browser_profile_folder(const fs::path& base, std::string_view agent) {
    if (!base::is_plain_id(agent) || agent.size() > 80) throw Failure{"Choose an agent for the browser"};
    return base / "browser" / agent;
}

// The lock is a symlink to "COMPUTER-PROCESS".
bool is_in_use(const fs::path& profile) {
    std::error_code error;
    const std::string owner = fs::read_symlink(profile / "SingletonLock", error).string();
    const std::size_t dash = owner.rfind('-');
    int process = 0;
    if (error || dash == std::string::npos) return false;
    std::from_chars(owner.data() + dash + 1, owner.data() + owner.size(), process);
    return process > 0 && (::kill(process, 0) == 0 || errno == EPERM);
}

// The browser listens on this socket for the addresses of further starts.
bool is_running(const fs::path& profile) {
    std::error_code error;
    return platform::is_listening(fs::read_symlink(profile / "SingletonSocket", error));
}

}  // namespace browser
