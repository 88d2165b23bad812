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

constexpr std::size_t longest_pointer = 1 << 16;
constexpr std::size_t longest_answer = 64 << 20;

// Returns the only line of a file such as HEAD, an empty one if it can't be read.
std::string line_in(const fs::path& file) {
    try {
        std::string line = base::read_file(file, longest_pointer);
        line.resize(line.find_last_not_of("\r\n") + 1);
        return line;
    } catch (const std::exception&) {
        return {};
    }
}

std::optional<Repository> repository_in(const fs::path& files, const fs::path& own) {
    const Repository found{files, own, own / line_in(own / "commondir")};
    std::error_code error;
    const bool is_whole = !line_in(own / "HEAD").empty() && fs::is_directory(found.common / "refs", error) &&
                          fs::is_directory(found.common / "objects", error);
    return is_whole ? std::optional{found} : std::nullopt;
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

std::string in_quotes(std::string_view text) {
    std::string all = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') all += '\\';
        c == '\n' ? all += "\\n" : all += c;
    }
    return all + '"';
}

std::string in_file(const Setting& setting) {
    const auto first = setting.name.find('.');
    const auto last = setting.name.rfind('.');
    std::string section = setting.name.substr(0, first);
    if (last != first) section += ' ' + in_quotes(setting.name.substr(first + 1, last - first - 1));
    return '[' + section + "]\n\t" + setting.name.substr(last + 1) + " = " + in_quotes(setting.value) + '\n';
}

}  // namespace

std::optional<Repository> repository_of(const fs::path& folder) {
    const fs::path entry = folder / ".git";
    std::error_code error;
    if (fs::is_directory(entry, error)) return repository_in(folder, entry);
    constexpr std::string_view mark = "gitdir: ";
    const std::string pointer = line_in(entry);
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
    : files_(fs::absolute(repository.files)),
      objects_(fs::absolute(repository.common / "objects")),
      folder_(fs::absolute(profile) / "repository-views" / base::new_uuid()) {
    base::make_private_folder(folder_);
    std::string settings = "[core]\n\trepositoryformatversion = 1\n";
    for (const Setting& setting : settings_in(repository.common / "config")) {
        if (is_harmless(setting.name)) settings += in_file(setting);
    }
    base::write_file(folder_ / "config", settings);
    base::write_file(folder_ / "HEAD", line_in(repository.own / "HEAD") + '\n');
    for (const char* const name : {"refs", "packed-refs", "reftable", "shallow", "info"})
        link(repository.common / name);
    link(repository.own / "index");
    for (const fs::path& file : base::entries_of(repository.own)) {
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

std::optional<std::string> RepositoryView::ask(const std::vector<std::string>& arguments) const {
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
        const auto outcome = platform::run_program(program, {}, {.output = longest_answer});
        if (outcome.ending != platform::Outcome::ended || outcome.status != 0) return std::nullopt;
        return std::string{base::trim_end(outcome.output)};
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

}  // namespace folders
