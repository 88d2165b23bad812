#include "app/setup.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <fmt/core.h>
#include <fstream>
#include <thread>

#include "app/about.h"
#include "app/single_instance.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/orphans.h"

namespace app {

namespace {

namespace fs = std::filesystem;

// How long a second start waits for the first one, which may still be starting or just ending.
constexpr std::chrono::seconds lock_timeout{3};

bool is_profile_name(std::string_view name) {
    const auto is_valid_character = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    };
    return !name.empty() && name.size() <= 40 && std::all_of(name.begin(), name.end(), is_valid_character);
}

// Returns `path` relative to `folder`, nullopt if it is not inside. Compares the names only.
std::optional<fs::path> relative_if_inside(const fs::path& path, const fs::path& folder) {
    const auto [rest, end] = std::mismatch(path.begin(), path.end(), folder.begin(), folder.end());
    if (end != folder.end()) return std::nullopt;
    fs::path relative;
    for (auto name = rest; name != path.end(); ++name)
        relative /= *name;
    return relative;
}

// Returns the name of the Windows package whose private copy of the data folder this process uses, if any.
// Packaged apps, and programs that they start, are redirected to such a copy: a file written to the profile
// folder then appears inside the package.
std::optional<std::string> find_package_copy(const fs::path& profile) {
    const char* const local = std::getenv("LOCALAPPDATA");
    if (!local) return std::nullopt;
    const std::optional<fs::path> relative = relative_if_inside(profile, local);
    if (!relative) return std::nullopt;

    const fs::path probe = fmt::format("write-check-{}.tmp", base::new_uuid());
    std::error_code ignored;
    fs::create_directories(profile, ignored);
    if (!(std::ofstream{profile / probe} << "Tavrel write check" << std::flush)) return std::nullopt;

    std::optional<std::string> package;
    for (fs::directory_iterator entry{fs::path{local} / "Packages", ignored}, end; entry != end;
         entry.increment(ignored)) {
        const fs::path copy = entry->path() / "LocalCache" / "Local" / *relative / probe;
        if (!fs::is_regular_file(fs::symlink_status(copy, ignored))) continue;
        const std::string name = base::valid_utf8(entry->path().filename().string());
        package = name.substr(0, name.find('_'));
        break;
    }
    fs::remove(profile / probe, ignored);
    return package;
}

// Returns the name of the Snap or Flatpak app whose data folder this process has inherited, if any. Such apps
// set their own data folder in the environment, which is passed on to the programs that they start.
std::optional<std::string> find_inherited_data_folder(const fs::path& data_folder) {
    for (const char* const packages : {"snap", ".var/app"}) {
        const std::optional<fs::path> inside =
            relative_if_inside(data_folder, platform::home_folder() / packages);
        if (inside && !inside->empty()) return base::valid_utf8(inside->begin()->string());
    }
    return std::nullopt;
}

constexpr const char* lock_file = "workspace.instance.lock";

// Returns nullopt if the lock is taken, and also if its file can't be opened: the window then shows the
// reason.
std::optional<platform::FileLock> acquire_lock(const fs::path& folder) {
    try {
        return platform::FileLock::try_acquire(folder / lock_file);
    } catch (const Failure&) {
        return std::nullopt;
    }
}

// Returns why the lock can't be taken, as in StartupStatus::lock_problem.
std::string find_lock_problem(const fs::path& folder) {
    const base::Descriptor file{
        ::open((folder / lock_file).c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0600)};
    if (file) return "open";
    if (errno == EROFS) return "read-only";
    return errno == EACCES || errno == EPERM ? "not-yours" : "other";
}

}  // namespace

std::optional<Setup> set_up() {
    Setup setup;
    setup.data_folder = platform::data_folder() / identifier;
    setup.folder = setup.data_folder;
    const char* const name = std::getenv("QUARN_WORKSPACE_PROFILE");
    if (name && base::is_utf8(name)) {
        if (!is_profile_name(name)) throw Failure{"Invalid workspace profile name"};
        setup.folder = setup.data_folder / "workspaces" / name;
        setup.title = fmt::format("Tavrel — TEST · {}", name);
    } else if (!name) {
        StartupStatus& status = setup.status;
        status.redirected = find_inherited_data_folder(platform::data_folder());
        if (!status.redirected) status.redirected = find_package_copy(setup.folder);
        if (status.redirected) {
            status.error = "Tavrel was started from another app and sees a separate copy of its data";
            return setup;
        }
    }
    base::make_private_folder(setup.folder);

    const auto deadline = std::chrono::steady_clock::now() + lock_timeout;
    while (!(setup.lock = acquire_lock(setup.folder))) {
        if (show_running_app(setup.folder)) return std::nullopt;
        std::string lock_problem = find_lock_problem(setup.folder);
        if (lock_problem != "open" || std::chrono::steady_clock::now() > deadline) {
            setup.status.error = "Workspace is already open or its lock is unavailable";
            setup.status.locked = true;
            setup.status.lock_problem = std::move(lock_problem);
            break;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds{20});
    }
    // After a crash, agents may keep running for a moment. If their keepers hold the lock as well, the next
    // start waits for them before it lists their changes and deletes files that they used.
    if (setup.lock) platform::share_with_keepers(setup.lock->descriptor());
    // Programs that the app only queries inherit its working directory. It must not be a project, since they
    // would follow the settings there.
    std::error_code ignored;
    fs::current_path(platform::home_folder(), ignored);
    return setup;
}

}  // namespace app
