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
constexpr std::size_t most_places = 2'000;

class Search {
  public:
    explicit Search(fs::path profile) : profile_(std::move(profile)) {}

    void look_into(const Repository& repository, const std::string& name) {
        if (!is_new(repository.own)) return;
        name_ = name;
        hooks_ = repository.common / "hooks";
        look_into(repository.common / "config", repository);
        look_into(repository.own / "config.worktree", repository);
        look_at_hook(hooks_ / "post-index-change");
        for (const std::string& path : repositories_in(repository)) {
            if (const auto inner = repository_of(repository.files / path))
                look_into(*inner, name.empty() ? path : name + '/' + path);
        }
    }

    std::vector<std::string> take() { return std::move(found_); }

  private:
    void look_into(const fs::path& file, const Repository& repository) {
        if (!is_new(file)) return;
        for (const Setting& setting : settings_in(file))
            look_at(setting, file, repository);
    }

    void look_at(const Setting& setting, const fs::path& file, const Repository& repository) {
        const auto& [name, value] = setting;
        const bool is_hooks = name == "core.hookspath";
        const bool is_include = name.starts_with("include") && name.ends_with(".path");
        // Only git can resolve these, such as the home folder of another user.
        const bool is_special = value.starts_with("%(") || (value.starts_with('~') && value[1] != '/');
        // Git would also examine the repositories there.
        const bool is_elsewhere = name == "core.worktree" && fs::weakly_canonical(repository.own / value) !=
                                                                 fs::weakly_canonical(repository.files);
        if (names_program(setting) || is_elsewhere || ((is_hooks || is_include) && is_special)) {
            add(name + " = " + value);
            for (const fs::path& script : files_in_command(value, repository.files))
                add_file(repository.files / script);
        } else if (is_hooks) {
            hooks_ = path_of(value, repository.files);
        } else if (is_include) {  // conditional ones, too
            look_into(path_of(value, file.parent_path()), repository);
        }
    }

    bool is_new(const fs::path& path) {
        if (seen_.size() == most_places) throw Failure{unreadable};
        return seen_.insert(fs::weakly_canonical(path)).second;
    }

    static fs::path path_of(const std::string& written, const fs::path& folder) {
        if (written.starts_with("~/")) return platform::home_folder() / written.substr(2);
        return folder / written;
    }

    // Checks the only hook that also runs when git just reads. The others run when something is changed.
    void look_at_hook(const fs::path& file) {
        if (::access(file.c_str(), X_OK) == 0) add_file(file);
    }

    // Adds the file's content, because an approval covers what would run and not just its name.
    void add_file(const fs::path& file) {
        if (fs::is_regular_file(file) && is_new(file)) add(file_as_command(file));
    }

    void add(const std::string& command) { found_.push_back((name_.empty() ? "" : name_ + ": ") + command); }

    // Returns the paths of the submodules in the index, which git examines, too.
    std::vector<std::string> repositories_in(const Repository& repository) const {
        constexpr std::string_view mark = "160000 ";
        std::vector<std::string> paths;
        const std::string index =
            RepositoryView{repository, profile_}.ask({"ls-files", "--stage", "-z"}).value_or("");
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
    return base::or_say(unreadable, [&] {
        Search search{profile};
        if (const auto repository = find_repository(folder, true)) search.look_into(*repository, "");
        return search.take();
    });
}

}  // namespace folders
