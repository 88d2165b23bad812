#include "programs/run.h"

#include <algorithm>
#include <fcntl.h>
#include <set>
#include <sys/file.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/confined.h"
#include "programs/autorun_copies.h"
#include "programs/find.h"
#include "programs/folder_scan.h"
#include "programs/temporary_folder.h"
#include "programs/unsynced_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using platform::Mount;

constexpr const char* changed_path = "A sandbox path changed; start a new run.";
constexpr std::size_t max_mounts = 200;

base::Descriptor open_checked(const fs::path& folder) {
    base::Descriptor opened{::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)};
    std::error_code error;
    if (!opened ||
        fs::read_symlink(fs::path{"/proc/self/fd"} / std::to_string(opened.get()), error) != folder)
        throw Failure{changed_path};
    return opened;
}

// A private folder that is removed with this object.
class ScratchFolder {
  public:
    explicit ScratchFolder(const fs::path& parent) : path_(parent / base::new_uuid()) {
        base::make_private_folder(path_);
    }
    ~ScratchFolder() {
        std::error_code ignored;
        fs::remove_all(path_, ignored);
    }
    ScratchFolder(const ScratchFolder&) = delete;
    const fs::path& path() const { return path_; }

  private:
    fs::path path_;
};

// Writes a list of the mount points for git to ignore, which would otherwise look like new files of the
// project. Returns its path.
fs::path hide_from_git(const std::vector<std::string>& mount_points, const fs::path& folder) {
    std::string names;
    for (const std::string& name : mount_points) {
        if (is_file_mount_point(name)) names += "/" + name + "\n";
    }
    fs::path list = folder / "hidden-from-git";
    write_unsynced_file(list, names);
    return list;
}

platform::Environment environment_of(const fs::path& home, const fs::path& hidden_from_git,
                                     const Dependencies& dependencies) {
    std::vector<std::string> folders;
    for (const fs::path& folder : dependencies.search_path)
        folders.push_back(folder.string());
    for (const char* const folder : {"/usr/local/bin", "/usr/bin", "/bin"})
        folders.emplace_back(folder);
    platform::Environment variables = dependencies.variables;
    variables.merge(platform::Environment{{"PATH", base::join(folders, ":")},
                                          {"HOME", home.string()},
                                          {"XDG_CONFIG_HOME", (home / "config").string()},
                                          {"XDG_DATA_HOME", (home / "data").string()},
                                          {"XDG_CACHE_HOME", (home / "cache").string()},
                                          {"TMPDIR", "/tmp"},
                                          {"TEMP", "/tmp"},
                                          {"TMP", "/tmp"},
                                          {"GIT_CONFIG_COUNT", "1"},
                                          {"GIT_CONFIG_KEY_0", "core.excludesFile"},
                                          {"GIT_CONFIG_VALUE_0", hidden_from_git.string()},
                                          {"LANG", "C.UTF-8"}});
    return variables;
}

// Returns the files and folders to make read-only, so that none of `files` can be changed. Files from a
// package store are also linked into other projects. There can be tens of thousands, so the folders that
// contain them are used instead.
std::set<std::string> read_only_paths(const std::vector<std::string>& files) {
    std::set<std::string> entries;
    for (const std::string& file : files) {
        const std::size_t packages = ("/" + file).find("/node_modules/");
        entries.insert(packages == std::string::npos ? file
                                                     : file.substr(0, packages + sizeof "node_modules" - 1));
    }
    while (entries.size() > max_mounts) {
        std::set<std::string> folders;
        for (const std::string& entry : entries) {
            const fs::path parent = fs::path{entry}.parent_path();
            folders.insert(parent.empty() ? entry : parent.string());
        }
        if (folders == entries) break;
        entries = std::move(folders);
    }
    return entries;
}

std::vector<Mount> mounts_of(const FolderScan& found, const fs::path& root) {
    // Hides the temporary files of other runs. This run finds its own in /tmp.
    std::vector<Mount> mounts{{root / temporary_folders, Mount::empty, {}}};
    std::set<std::string> closed = read_only_paths(found.hard_linked);
    closed.insert(found.repositories.begin(), found.repositories.end());
    for (const std::string& entry : closed)
        mounts.push_back({root / entry, Mount::read_only, root / entry});
    for (const std::string& socket : found.sockets)
        mounts.push_back({root / socket, Mount::read_only, "/dev/null"});
    return mounts;
}

}  // namespace

Result Runner::run(const std::vector<std::string>& command, const platform::Limits& limits) {
    const base::Descriptor root = open_checked(policy_.root);
    const TemporaryFolder temporary{policy_};
    const base::Descriptor opened_temporary = open_checked(temporary.path());
    const fs::path home = policy_.home / "home";
    const fs::path etc_files = policy_.home / "etc";
    if (!fs::exists(etc_files)) {
        base::make_private_folder(home);
        platform::write_etc_files(etc_files);
    }

    const Dependencies dependencies = find_dependencies(policy_);
    const ScratchFolder copies{policy_.home};
    ::flock(root.get(), LOCK_SH);  // keeps other runs from removing the mount points
    const FolderScan found = base::or_fail(changed_path, [&] { return scan_folder(root.get()); });
    const AutorunCopies autorun_copies{policy_.root, found, copies.path()};
    const fs::path hidden_from_git =
        hide_from_git(autorun_copies.initial_state().mount_points, copies.path());
    FolderCleanup cleanup{policy_.home, root.get(), autorun_copies.initial_state()};

    platform::Confinement confinement{.bubblewrap = policy_.bubblewrap,
                                      .folder = policy_.root,
                                      .folder_descriptor = root.get(),
                                      .temporary_descriptor = opened_temporary.get(),
                                      .home = home,
                                      .etc_files = etc_files,
                                      .readable = dependencies.readable,
                                      .mounts = mounts_of(found, policy_.root)};
    confinement.readable.push_back(hidden_from_git);
    // Later mounts lie over earlier ones: private copies over the read-only folders around them.
    const auto& private_copies = autorun_copies.mounts();
    confinement.mounts.insert(confinement.mounts.end(), private_copies.begin(), private_copies.end());
    for (const std::string& file : policy_.sign_ins)
        if (fs::exists(file)) confinement.mounts.push_back({file, Mount::read_only, "/dev/null"});

    Result result;
    base::or_fail("Cannot start native program sandbox; execution refused", [&] {
        const platform::ConfinedProgram confined = platform::confine(
            {.arguments = command, .environment = environment_of(home, hidden_from_git, dependencies)},
            confinement);
        result.outcome = platform::run_program(confined.program, {}, limits);
    });
    result.reverted = autorun_copies.changed();
    std::ranges::move(cleanup.run(), std::back_inserter(result.reverted));
    return result;
}

}  // namespace programs
