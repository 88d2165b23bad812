#include "folders/developer_tools.h"

#include <algorithm>
#include <charconv>

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/opener.h"
#include "store/restore_points/git.h"

namespace folders {

namespace {

namespace fs = std::filesystem;
using restore_points::run_git_query;

constexpr std::size_t most_changes = 200;
constexpr char separator = 31;

std::int64_t number_of(std::string_view text) {
    std::int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Repositories below are not looked into: git would run what their settings say.
Json changes_in(const fs::path& folder) {
    Json changes = Json::array();
    const std::string status =
        run_git_query(folder, {"status", "--porcelain=v1", "--ignore-submodules=dirty"}).value_or("");
    for (const std::string_view line : base::lines(status)) {
        if (changes.size() == most_changes) break;
        if (line.size() > 3)
            changes.push_back(
                {{"status", base::trim(line.substr(0, 2))}, {"path", base::valid_utf8(line.substr(3))}});
    }
    return changes;
}

Json commits_in(const fs::path& folder) {
    Json commits = Json::array();
    const std::string log =
        run_git_query(folder, {"log", "-5", "--pretty=format:%h\x1f%s\x1f%cr"}).value_or("");
    for (const std::string_view line : base::lines(log)) {
        const auto parts = base::split(line, separator);
        if (parts.size() >= 3)
            commits.push_back(
                {{"hash", parts[0]}, {"subject", base::valid_utf8(parts[1])}, {"when", parts[2]}});
    }
    return commits;
}

Json git_state(const fs::path& folder) {
    const auto branch = run_git_query(folder, {"rev-parse", "--abbrev-ref", "HEAD"});
    if (!branch) return {{"repo", false}};
    Json state{{"repo", true},
               {"branch", *branch},
               {"ahead", nullptr},
               {"behind", nullptr},
               {"changes", changes_in(folder)},
               {"commits", commits_in(folder)}};
    const std::string distance =
        run_git_query(folder, {"rev-list", "--left-right", "--count", "@{u}...HEAD"}).value_or("");
    if (const auto counts = base::words(distance); counts.size() >= 2) {
        state["behind"] = number_of(counts[0]);
        state["ahead"] = number_of(counts[1]);
    }
    return state;
}

void open_editor(const std::string& folder) {
    const auto editor = platform::find_program("code");
    if (!editor) throw Failure{"VS Code is not installed, or its 'code' command is not on the PATH"};
    platform::start_detached({.arguments = {editor->string(), folder}, .folder = folder});
}

void open_terminal(const std::string& folder) {
    const std::string shell = platform::environment("SHELL").value_or("/bin/sh");
    platform::open_in_terminal({.arguments = {shell}, .folder = folder});
}

fs::path checked(std::string_view given) {
    const fs::path folder = base::trim(given);
    std::error_code error;
    if (folder.empty() || fs::symlink_status(folder, error).type() != fs::file_type::directory)
        throw Failure{"The project has no folder yet"};
    return folder;
}

}  // namespace

Json use_developer_tool(platform::Desktop& desktop, std::string_view action, std::string_view given) {
    const fs::path folder = checked(given);
    constexpr const char* not_started = "The program could not be started";
    if (action == "git") return git_state(folder);
    if (action == "vscode") {
        open_editor(folder);
    } else if (action == "terminal") {
        base::or_say(not_started, [&] { open_terminal(folder); });
    } else if (action == "explorer") {
        if (!desktop.open(folder)) throw Failure{not_started};
    } else {
        throw Failure{"Unknown developer action"};
    }
    return {{"ok", true}};
}

}  // namespace folders
