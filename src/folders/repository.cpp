#include "folders/repository.h"

#include <algorithm>

#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "folders/git_settings.h"
#include "platform/child.h"
#include "restore_points/git.h"

namespace folders {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_pointer_bytes = 1 << 16;
constexpr std::size_t max_output_bytes = 64 << 20;

// Returns the only line of a file such as HEAD, an empty one if it can't be read.
std::string read_line(const fs::path& file) {
    try {
        std::string line = base::read_file(file, max_pointer_bytes);
        line.resize(line.find_last_not_of("\r\n") + 1);
        return line;
    } catch (const std::exception&) {
        return {};
    }
}

std::optional<Repository> repository_in(const fs::path& work_tree, const fs::path& git_folder) {
    const Repository found{work_tree, git_folder, git_folder / read_line(git_folder / "commondir")};
    std::error_code error;
    const bool is_complete = !read_line(git_folder / "HEAD").empty() &&
                             fs::is_directory(found.common_git_folder / "refs", error) &&
                             fs::is_directory(found.common_git_folder / "objects", error);
    return is_complete ? std::optional{found} : std::nullopt;
}

// Whether the setting only determines how files and branches are read.
bool is_harmless(std::string_view name) {
    constexpr std::string_view whole[] = {"core.eol",
                                          "core.symlinks",
                                          "core.filemode",
                                          "core.trustctime",
                                          "core.ignorecase",
                                          "core.checkstat",
                                          "core.autocrlf",
                                          "core.precomposeunicode",
                                          "extensions.objectformat",
                                          "extensions.refstorage",
                                          "status.showuntrackedfiles"};
    return std::ranges::count(whole, name) != 0 ||
           (name.starts_with("branch.") && (name.ends_with(".remote") || name.ends_with(".merge"))) ||
           (name.starts_with("remote.") && name.ends_with(".fetch"));
}

std::string quote_value(std::string_view text) {
    std::string all = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') all += '\\';
        c == '\n' ? all += "\\n" : all += c;
    }
    return all + '"';
}

std::string format_setting(const GitSetting& setting) {
    const auto first = setting.name.find('.');
    const auto last = setting.name.rfind('.');
    std::string section = setting.name.substr(0, first);
    if (last != first) section += ' ' + quote_value(setting.name.substr(first + 1, last - first - 1));
    return '[' + section + "]\n\t" + setting.name.substr(last + 1) + " = " + quote_value(setting.value) +
           '\n';
}

}  // namespace

std::optional<Repository> repository_of(const fs::path& folder) {
    const fs::path entry = folder / ".git";
    std::error_code error;
    if (fs::is_directory(entry, error)) return repository_in(folder, entry);
    constexpr std::string_view mark = "gitdir: ";
    const std::string pointer = read_line(entry);
    if (!pointer.starts_with(mark)) return {};
    return repository_in(folder, folder / pointer.substr(mark.size()));
}

std::optional<Repository> find_repository(const fs::path& folder, bool with_bare) {
    for (fs::path at = fs::absolute(folder);; at = at.parent_path()) {
        if (auto found = repository_of(at)) return found;
        if (auto found = with_bare ? repository_in(at, at) : std::nullopt) return found;
        if (at == at.parent_path()) return {};
    }
}

RepositoryView::RepositoryView(const Repository& repository, const fs::path& profile)
    : files_(fs::absolute(repository.work_tree)),
      objects_(fs::absolute(repository.common_git_folder / "objects")),
      folder_(fs::absolute(profile) / "repository-views" / base::new_uuid()) {
    base::make_private_folder(folder_);
    std::string settings = "[core]\n\trepositoryformatversion = 1\n";
    for (const GitSetting& setting : load_git_settings(repository.common_git_folder / "config")) {
        if (is_harmless(setting.name)) settings += format_setting(setting);
    }
    base::write_file(folder_ / "config", settings);
    base::write_file(folder_ / "HEAD", read_line(repository.git_folder / "HEAD") + '\n');
    for (const char* const name : {"refs", "packed-refs", "reftable", "shallow", "info"})
        link(repository.common_git_folder / name);
    link(repository.git_folder / "index");
    for (const fs::path& file : base::entries_of(repository.git_folder)) {
        if (file.filename().native().starts_with("sharedindex.")) link(file);
    }
}

RepositoryView::~RepositoryView() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
}

void RepositoryView::link(const fs::path& target) const {
    std::error_code ignored;
    if (fs::exists(target, ignored)) fs::create_symlink(fs::absolute(target), folder_ / target.filename());
}

std::optional<std::string> RepositoryView::run_git(const std::vector<std::string>& arguments) const {
    platform::Program program{
        .arguments = {"git", "-c", "core.fsmonitor=false", "-c", "core.hooksPath=/dev/null", "-c",
                      "core.quotePath=false", "-c", "safe.bareRepository=explicit"},
        .folder = files_,
        .environment = restore_points::git_environment()};
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
    auto& environment = *program.environment;
    environment["GIT_DIR"] = folder_.string();
    environment["GIT_WORK_TREE"] = files_.string();
    environment["GIT_OBJECT_DIRECTORY"] = objects_.string();
    environment["GIT_OPTIONAL_LOCKS"] = "0";  // otherwise git would write through the links
    try {
        const auto outcome = platform::run_program(program, {}, {.output = max_output_bytes});
        if (outcome.end_reason != platform::Outcome::exited || outcome.status != 0) return std::nullopt;
        return std::string{base::trim_end(outcome.output)};
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

}  // namespace folders
