#include "programs/autorun_paths.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files.h"
#include "base/open_files.h"
#include "base/resolve.h"
#include "base/text.h"
#include "folders/command_files.h"
#include "folders/git_settings.h"
#include "platform/folders.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_pointer_bytes = 1 << 16;
constexpr std::size_t max_mountinfo_bytes = 8 << 20;

std::string content_of(const fs::path& file, std::size_t max_bytes = max_pointer_bytes) {
    try {
        return base::read_file(file, max_bytes);
    } catch (const std::exception&) {
        return {};
    }
}

fs::path expand_home(std::string_view path) {
    return path.starts_with("~/") ? platform::home_folder() / path.substr(2) : fs::path{path};
}

// Paths that git's settings refer to.
class GitSettingPaths {
  public:
    explicit GitSettingPaths(const fs::path& project) : project_(project) {
        fs::path repository = project / ".git";
        const std::string elsewhere = content_of(repository);  // a file in a submodule or a linked work tree
        if (elsewhere.starts_with("gitdir:")) repository = project / base::trim(elsewhere.substr(7));
        read(repository / "config.worktree");
        const std::string common = content_of(repository / "commondir");
        read(repository / base::trim(common) / "config");
        const fs::path home = platform::home_folder();
        read(home / ".gitconfig");
        read(fs::path{platform::environment("XDG_CONFIG_HOME").value_or(home / ".config")} / "git/config");
    }
    const std::vector<fs::path>& paths() const { return paths_; }

  private:
    void read(const fs::path& file) {
        // Starts git only for the few settings files that name a path.
        const std::string text = folders::read_git_settings_text(file);
        const std::string lower = base::ascii_lower(text);
        if (lower.find("hookspath") == lower.npos && lower.find("include") == lower.npos &&
            !folders::may_contain_program(lower))
            return;
        for (const folders::GitSetting& setting : folders::load_git_settings(file)) {
            const auto& [name, value] = setting;
            if (folders::is_program_setting(setting)) {
                for (const fs::path& script : folders::files_in_command(value, project_))
                    paths_.push_back(project_ / script);
            }
            const fs::path path = expand_home(value);
            if (name == "core.hookspath") paths_.push_back(project_ / path);
            if (!name.starts_with("include") || !name.ends_with(".path")) continue;
            const fs::path included = (file.parent_path() / path).lexically_normal();
            if (std::ranges::count(paths_, included) > 0) continue;
            paths_.push_back(included);
            read(included);
        }
    }

    const fs::path project_;
    std::vector<fs::path> paths_;
};

// Returns the path relative to the folder; empty if it isn't below it.
fs::path below(const fs::path& path, const fs::path& folder) {
    fs::path inner = path.lexically_normal().lexically_relative(folder);
    if (!inner.has_filename()) inner = inner.parent_path();
    return inner.empty() || inner == "." || *inner.begin() == ".." ? fs::path{} : inner;
}

bool is_within(const fs::path& path, const fs::path& folder) {
    return std::ranges::mismatch(path, folder).in2 == folder.end();
}

// Whether any part of the path is one of these names, ignoring letter case, as some file systems do.
bool has_autorun_name(const fs::path& inner) {
    return std::ranges::any_of(inner, [](const fs::path& step) {
        const std::string name = base::ascii_lower(step.string());
        return name == "head" || std::ranges::count(autorun_names, name) > 0;
    });
}

// Whether the path is in a bare repository. Git recognizes one by its content, whatever the folder's name.
bool is_in_bare_repository(const fs::path& project, const fs::path& inner) {
    std::error_code error;
    for (fs::path folder = inner.parent_path();; folder = folder.parent_path()) {
        if (fs::exists(fs::symlink_status(project / folder / "HEAD", error)) &&
            fs::exists(project / folder / "objects", error))
            return true;
        if (folder.empty()) return false;
    }
}

// Whether any sandbox has mounted something over the file. Removing the file would also remove the mount, and
// programs in the sandbox could then write in its place.
bool is_mounted(const fs::path& file) {
    std::string escaped = file.string();
    for (const auto& [character, escape] :
         {std::pair{"\\", "\\134"}, {" ", "\\040"}, {"\t", "\\011"}, {"\n", "\\012"}})
        escaped = base::replace_all(std::move(escaped), character, escape);
    return std::ranges::any_of(base::entries_of("/proc"), [&](const fs::path& process) {
        return content_of(process / "mountinfo", max_mountinfo_bytes).find(" " + escaped + " ") !=
               escaped.npos;
    });
}

}  // namespace

std::vector<fs::path> find_autorun_paths(const fs::path& project, const fs::path& folder) {
    const fs::path top = folder.empty() ? project : project / folder;
    std::error_code error;
    std::vector<fs::path> found;
    const auto add = [&](const fs::path& path) {
        const fs::path inner = below(path, project);
        if (!inner.empty() && !has_autorun_name(inner) && std::ranges::count(found, inner) == 0)
            found.push_back(inner);
    };
    for (const std::string_view name : autorun_names) {
        if (fs::is_symlink(fs::symlink_status(top / name, error))) add(base::resolve(top / name));
    }
    const GitSettingPaths named{top};
    for (const fs::path& path : named.paths()) {
        add(path);
        add(base::resolve(path));
    }
    return found;
}

bool is_autorun_path(const fs::path& project, const fs::path& path) {
    std::error_code error;
    const fs::path top = fs::weakly_canonical(project, error);
    for (const fs::path& one : {top / path, base::resolve(top / path)}) {
        const fs::path inner = below(one, top);
        if (inner.empty()) continue;
        if (has_autorun_name(inner) || is_in_bare_repository(top, inner)) return true;
        // A project may contain further repositories.
        fs::path folder = inner;
        while (!folder.empty()) {
            folder = folder.parent_path();
            if (!folder.empty() && !fs::exists(top / folder / ".git", error)) continue;
            for (const fs::path& other : find_autorun_paths(top, folder)) {
                if (is_within(inner, other) || is_within(other, inner)) return true;
            }
        }
    }
    return false;
}

void remove_leftover_mount_points(const fs::path& project, std::span<const char* const> folders) {
    const base::Descriptor top{::open(project.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    if (!top) return;
    std::vector<fs::path> paths = find_autorun_paths(project);
    paths.insert(paths.end(), std::begin(autorun_names), std::end(autorun_names));
    for (const fs::path& path : paths) {
        const base::Descriptor folder = base::open_folder(top.get(), path.parent_path());
        const std::string name = path.filename();
        struct stat status {};
        if (!folder || ::fstatat(folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        // None of the user's own files is both empty and read-only for everyone.
        if (status.st_mode == (S_IFREG | 0444) && status.st_size == 0 && !is_mounted(project / path))
            ::unlinkat(folder.get(), name.c_str(), 0);
    }
    for (const char* const name : folders) {
        std::error_code error;
        if (fs::is_empty(project / name, error) && !is_mounted(project / name))
            ::unlinkat(top.get(), name, AT_REMOVEDIR);
    }
}

}  // namespace programs
