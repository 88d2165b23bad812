#include "programs/run.h"

#include <algorithm>
#include <fcntl.h>
#include <set>
#include <sys/file.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/confined.h"
#include "programs/find.h"
#include "programs/look.h"
#include "programs/quick_file.h"
#include "programs/self_running.h"
#include "programs/temporary.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using platform::Cover;

constexpr const char* changed_path = "A sandbox path changed; start a new run.";
constexpr std::size_t most_covers = 200;

base::Descriptor open_checked(const fs::path& folder) {
    base::Descriptor opened{::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)};
    std::error_code error;
    if (!opened ||
        fs::read_symlink(fs::path{"/proc/self/fd"} / std::to_string(opened.get()), error) != folder)
        throw Failure{changed_path};
    return opened;
}

// A private folder that is removed with this object.
class Aside {
  public:
    explicit Aside(const fs::path& parent) : path_(parent / base::new_uuid()) {
        base::make_private_folder(path_);
    }
    ~Aside() {
        std::error_code ignored;
        fs::remove_all(path_, ignored);
    }
    Aside(const Aside&) = delete;
    const fs::path& path() const { return path_; }

  private:
    fs::path path_;
};

// Writes a list of the stand-ins for git to ignore, which would otherwise look like new files of the project.
// Returns its path.
fs::path hide_from_git(const std::vector<std::string>& stand_ins, const fs::path& folder) {
    std::string names;
    for (const std::string& name : stand_ins) {
        if (stands_for_file(name)) names += "/" + name + "\n";
    }
    fs::path list = folder / "hidden-from-git";
    write_quick_file(list, names);
    return list;
}

platform::Environment environment_of(const fs::path& home, const fs::path& hidden_from_git,
                                     const Needs& needs) {
    std::vector<std::string> folders;
    for (const fs::path& folder : needs.search_path)
        folders.push_back(folder.string());
    for (const char* const folder : {"/usr/local/bin", "/usr/bin", "/bin"})
        folders.emplace_back(folder);
    platform::Environment variables = needs.variables;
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
std::set<std::string> places_of(const std::vector<std::string>& files) {
    std::set<std::string> places;
    for (const std::string& file : files) {
        const std::size_t packages = ("/" + file).find("/node_modules/");
        places.insert(packages == std::string::npos ? file
                                                    : file.substr(0, packages + sizeof "node_modules" - 1));
    }
    while (places.size() > most_covers) {
        std::set<std::string> folders;
        for (const std::string& place : places) {
            const fs::path parent = fs::path{place}.parent_path();
            folders.insert(parent.empty() ? place : parent.string());
        }
        if (folders == places) break;
        places = std::move(folders);
    }
    return places;
}

std::vector<Cover> covers_of(const Found& found, const fs::path& root) {
    // Hides the temporary files of other runs. This run finds its own in /tmp.
    std::vector<Cover> covers{{root / temporary_folders, Cover::nothing, {}}};
    std::set<std::string> closed = places_of(found.shared);
    closed.insert(found.repositories.begin(), found.repositories.end());
    for (const std::string& place : closed)
        covers.push_back({root / place, Cover::read_only, root / place});
    for (const std::string& socket : found.sockets)
        covers.push_back({root / socket, Cover::read_only, "/dev/null"});
    return covers;
}

}  // namespace

Result Runner::run(const std::vector<std::string>& command, const platform::Limits& limits) {
    const base::Descriptor root = open_checked(policy_.root);
    const TemporaryFolder temporary{policy_};
    const base::Descriptor opened_temporary = open_checked(temporary.path());
    const fs::path home = policy_.home / "home";
    const fs::path names = policy_.home / "etc";
    if (!fs::exists(names)) {
        base::make_private_folder(home);
        platform::write_names(names);
    }

    const Needs needs = needs_of(policy_);
    const Aside copies{policy_.home};
    ::flock(root.get(), LOCK_SH);  // keeps other runs from removing the stand-ins
    const Found found = base::or_say(changed_path, [&] { return look_through(root.get()); });
    const SelfRunning self_running{policy_.root, found, copies.path()};
    const fs::path hidden_from_git = hide_from_git(self_running.before().missing, copies.path());
    Traces traces{policy_.home, root.get(), self_running.before()};

    platform::Confinement confinement{.runner = policy_.runner,
                                      .folder = policy_.root,
                                      .opened_folder = root.get(),
                                      .temporary = opened_temporary.get(),
                                      .home = home,
                                      .names = names,
                                      .readable = needs.readable,
                                      .covers = covers_of(found, policy_.root)};
    confinement.readable.push_back(hidden_from_git);
    // Later covers are mounted over earlier ones: private copies over the read-only folders around them.
    const auto& private_copies = self_running.covers();
    confinement.covers.insert(confinement.covers.end(), private_copies.begin(), private_copies.end());
    for (const std::string& file : policy_.sign_ins)
        if (fs::exists(file)) confinement.covers.push_back({file, Cover::read_only, "/dev/null"});

    Result result;
    base::or_say("Cannot start native program sandbox; execution refused", [&] {
        const platform::ConfinedProgram confined = platform::confine(
            {.arguments = command, .environment = environment_of(home, hidden_from_git, needs)}, confinement);
        result.outcome = platform::run_program(confined.program, {}, limits);
    });
    result.undone = self_running.changed();
    std::ranges::move(traces.remove(), std::back_inserter(result.undone));
    return result;
}

}  // namespace programs
