#include "folders/developer_tools.h"

#include <algorithm>
#include <charconv>

#include "base/failure.h"
#include "base/text.h"
#include "folders/repository.h"
#include "platform/folders.h"
#include "platform/opener.h"

namespace folders {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_changes = 200;
constexpr char separator = 31;
constexpr const char* not_started = "The program could not be started";

std::int64_t parse_count(std::string_view text) {
    std::int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Returns the changed files, without changes in submodules: git would run programs from their settings.
Json changes_in(const RepositoryView& repository) {
    Json changes = Json::array();
    const std::string status =
        repository.run_git({"status", "--porcelain=v1", "--ignore-submodules=dirty"}).value_or("");
    for (const std::string_view line : base::lines(status)) {
        if (changes.size() == max_changes) break;
        if (line.size() > 3)
            changes.push_back(
                {{"status", base::trim(line.substr(0, 2))}, {"path", base::valid_utf8(line.substr(3))}});
    }
    return changes;
}

Json commits_in(const RepositoryView& repository) {
    Json commits = Json::array();
    const std::string log =
        repository.run_git({"log", "--no-show-signature", "-5", "--pretty=format:%h\x1f%s\x1f%cr\x1f%ct"})
            .value_or("");
    for (const std::string_view line : base::lines(log)) {
        const auto parts = base::split(line, separator);
        if (parts.size() >= 4)
            commits.push_back({{"hash", parts[0]},
                               {"subject", base::valid_utf8(parts[1])},
                               {"when", parts[2]},
                               {"at", parse_count(parts[3])}});
    }
    return commits;
}

// Returns the name of the branch, also before its first commit, and "HEAD" if no branch is checked out.
std::optional<std::string> branch_of(const RepositoryView& repository) {
    const auto branch = repository.run_git({"symbolic-ref", "--quiet", "--short", "HEAD"});
    return branch ? branch : repository.run_git({"rev-parse", "--abbrev-ref", "HEAD"});
}

Json git_state(const store::Profile& profile, const fs::path& folder) {
    const auto found = find_repository(folder);
    if (!found) return {{"repo", false}};
    const RepositoryView repository{*found, profile.folder};
    const auto branch = branch_of(repository);
    if (!branch) return {{"repo", false}};
    Json state{
        {"repo", true},      {"branch", base::valid_utf8(*branch)}, {"ahead", nullptr},
        {"behind", nullptr}, {"changes", changes_in(repository)},   {"commits", commits_in(repository)}};
    const std::string distance =
        repository.run_git({"rev-list", "--left-right", "--count", "@{u}...HEAD"}).value_or("");
    if (const auto counts = base::words(distance); counts.size() >= 2) {
        state["behind"] = parse_count(counts[0]);
        state["ahead"] = parse_count(counts[1]);
    }
    return state;
}

void open_editor(const std::string& folder) {
    const auto editor = platform::find_program("code");
    if (!editor) throw Failure{"VS Code is not installed, or its 'code' command is not on the PATH"};
    base::or_fail(not_started, [&] {
        platform::start_detached({.arguments = {editor->string(), folder}, .folder = folder});
    });
}

void open_terminal(const std::string& folder) {
    const std::string shell = platform::environment("SHELL").value_or("/bin/sh");
    platform::open_in_terminal({.arguments = {shell}, .folder = folder});
}

fs::path require_folder(std::string_view given) {
    const fs::path folder = base::trim(given);
    std::error_code error;
    if (folder.empty() || fs::symlink_status(folder, error).type() != fs::file_type::directory)
        throw Failure{"The project has no folder yet"};
    return folder;
}

}  // namespace

Json use_developer_tool(const store::Profile& profile, std::string_view action, std::string_view given) {
    const fs::path folder = require_folder(given);
    if (action == "git") return git_state(profile, folder);
    if (action == "vscode") {
        open_editor(folder);
    } else if (action == "terminal") {
        open_terminal(folder);
    } else if (action == "explorer") {
        if (!profile.desktop.open(folder)) throw Failure{not_started};
    } else {
        throw Failure{"Unknown developer action"};
    }
    return {{"ok", true}};
}

Json commit_authors_since(const fs::path& profile, const fs::path& folder, std::int64_t time) {
    Json authors = Json::object();
    const auto found = find_repository(folder);
    if (!found) return authors;
    const fs::path below = fs::relative(folder, found->work_tree);
    const std::string log =
        RepositoryView{*found, profile}
            .run_git({"log", "--no-show-signature", "--since=@" + std::to_string(time), "--name-only",
                      "--pretty=format:\x1f%an", "--relative=" + (below == "." ? "" : (below / "").string())})
            .value_or("");
    std::string author;
    for (const std::string_view line : base::lines(log)) {
        if (line.starts_with(separator))
            author = base::valid_utf8(line.substr(1));
        else if (!line.empty())
            authors.emplace(base::valid_utf8(line), author);  // keeps the latest commit, which comes first
    }
    return authors;
}

}  // namespace folders
