#include "folders/repository_programs.h"

#include <algorithm>
#include <set>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "folders/command_files.h"
#include "folders/git_settings.h"
#include "folders/repository.h"
#include "platform/folders.h"

namespace folders {

namespace fs = std::filesystem;

namespace {

constexpr const char* unreadable = "The git settings of this folder can't be read";
constexpr std::size_t max_files = 2'000;

class Search {
  public:
    explicit Search(fs::path profile) : profile_(std::move(profile)) {}

    void inspect(const Repository& repository, const std::string& name) {
        if (!is_new(repository.git_folder)) return;
        name_ = name;
        hooks_ = repository.common_git_folder / "hooks";
        inspect(repository.common_git_folder / "config", repository);
        inspect(repository.git_folder / "config.worktree", repository);
        inspect_hook(hooks_ / "post-index-change");
        for (const std::string& path : find_submodules(repository)) {
            if (const auto inner = repository_of(repository.work_tree / path))
                inspect(*inner, name.empty() ? path : name + '/' + path);
        }
    }

    std::vector<std::string> take() { return std::move(found_); }

  private:
    void inspect(const fs::path& file, const Repository& repository) {
        if (!is_new(file)) return;
        for (const GitSetting& setting : load_git_settings(file))
            inspect_setting(setting, file, repository);
    }

    void inspect_setting(const GitSetting& setting, const fs::path& file, const Repository& repository) {
        const auto& [name, value] = setting;
        const bool is_hooks = name == "core.hookspath";
        const bool is_include = name.starts_with("include") && name.ends_with(".path");
        // Only git can resolve these, such as the home folder of another user.
        const bool is_special = value.starts_with("%(") || (value.starts_with('~') && value[1] != '/');
        // Git would also examine the repositories there.
        const bool is_elsewhere =
            name == "core.worktree" &&
            fs::weakly_canonical(repository.git_folder / value) != fs::weakly_canonical(repository.work_tree);
        if (is_program_setting(setting) || is_elsewhere || ((is_hooks || is_include) && is_special)) {
            add(name + " = " + value);
            for (const fs::path& script : files_in_command(value, repository.work_tree))
                add_file(repository.work_tree / script);
        } else if (is_hooks) {
            hooks_ = resolve_path(value, repository.work_tree);
        } else if (is_include) {  // conditional ones, too
            inspect(resolve_path(value, file.parent_path()), repository);
        }
    }

    bool is_new(const fs::path& path) {
        if (seen_.size() == max_files) throw Failure{unreadable};
        return seen_.insert(fs::weakly_canonical(path)).second;
    }

    static fs::path resolve_path(const std::string& written, const fs::path& folder) {
        if (written.starts_with("~/")) return platform::home_folder() / written.substr(2);
        return folder / written;
    }

    // Checks the only hook that also runs when git just reads. The others run when something is changed.
    void inspect_hook(const fs::path& file) {
        if (::access(file.c_str(), X_OK) == 0) add_file(file);
    }

    // Adds the file's content, because an approval covers what would run and not just its name.
    void add_file(const fs::path& file) {
        if (fs::is_regular_file(file) && is_new(file)) add(describe_program_file(file));
    }

    void add(const std::string& command) { found_.push_back((name_.empty() ? "" : name_ + ": ") + command); }

    // Returns the paths of the submodules in the index, which git examines, too.
    std::vector<std::string> find_submodules(const Repository& repository) const {
        constexpr std::string_view mark = "160000 ";
        std::vector<std::string> paths;
        const std::string index =
            RepositoryView{repository, profile_}.run_git({"ls-files", "--stage", "-z"}).value_or("");
        for (const std::string_view entry : base::split(index, '\0')) {
            const auto tab = entry.find('\t');
            if (entry.starts_with(mark) && tab != std::string_view::npos)
                paths.emplace_back(entry.substr(tab + 1));
        }
        return paths;
    }

    const fs::path profile_;
    std::string name_;  // path of the repository that is examined
    fs::path hooks_;
    std::set<fs::path> seen_;
    std::vector<std::string> found_;
};

}  // namespace

std::vector<std::string> programs_in_repository(const fs::path& folder, const fs::path& profile) {
    return base::or_fail(unreadable, [&] {
        Search search{profile};
        if (const auto repository = find_repository(folder, true)) search.inspect(*repository, "");
        return search.take();
    });
}

}  // namespace folders
