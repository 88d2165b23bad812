#include "folders/git_settings.h"

#include <algorithm>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "restore_points/git.h"

namespace folders {

namespace {

constexpr std::size_t max_settings_bytes = 8 << 20;
constexpr const char* unreadable = "The git settings of this folder can't be read";

// Last parts of the names of settings whose value is a program that git, or one of its tools, starts.
constexpr std::string_view program_names[] = {"askpass",
                                              "clean",
                                              "cmd",
                                              "command",
                                              "defaultkeycommand",
                                              "difffilter",
                                              "driver",
                                              "editor",
                                              "external",
                                              "fsmonitor",
                                              "gitproxy",
                                              "helper",
                                              "packobjectshook",
                                              "pager",
                                              "process",
                                              "program",
                                              "receivepack",
                                              "recentobjectshook",
                                              "alternaterefscommand",
                                              "smudge",
                                              "sshcommand",
                                              "textconv",
                                              "uploadpack",
                                              "vcs"};

// Whether the value only turns a function of git itself on or off.
bool is_switch(const GitSetting& setting) {
    constexpr std::string_view words[] = {"true", "false", "yes", "no", "on", "off", "1", "0", ""};
    return (setting.name == "core.fsmonitor" || setting.name.starts_with("pager.")) &&
           std::ranges::count(words, base::ascii_lower(setting.value)) != 0;
}

}  // namespace

bool is_program_setting(const GitSetting& setting) {
    const auto& [name, value] = setting;
    const std::string_view last = std::string_view{name}.substr(name.rfind('.') + 1);
    if (is_switch(setting)) return false;
    if (std::ranges::count(program_names, last) != 0 || name.starts_with("pager.")) return true;
    if (name.starts_with("alias.") || last == "update") return value.starts_with('!');
    // An address such as "ext::COMMAND" runs the command, also as the replacement for another address.
    return (last.ends_with("url") && value.find("::") != std::string::npos) ||
           (last.ends_with("insteadof") && name.find("::") != std::string::npos);
}

bool may_contain_program(std::string_view settings) {
    const auto holds = [&](std::string_view word) { return settings.find(word) != settings.npos; };
    return std::ranges::any_of(program_names, holds) || holds("!") || holds("::");
}

std::optional<std::vector<GitSetting>> parse_git_settings(std::string_view text) {
    if (!platform::find_program("git")) return std::nullopt;
    // Run outside the user's folders, where git would also read the settings of a repository.
    const platform::Program program{
        .arguments = {"git", "config", "--file", "-", "--no-includes", "--null", "--list"},
        .folder = "/",
        .environment = restore_points::git_environment()};
    const auto outcome = platform::run_program(program, text, {.output = 2 * max_settings_bytes});
    if (outcome.end_reason != platform::Outcome::exited) throw Failure{unreadable};
    if (outcome.status != 0) return std::nullopt;
    std::vector<GitSetting> settings;
    for (const std::string_view entry : base::split(outcome.output, '\0')) {
        if (entry.empty()) continue;
        const auto end = entry.find('\n');
        settings.push_back({std::string{entry.substr(0, end)},
                            end == entry.npos ? "true" : std::string{entry.substr(end + 1)}});
    }
    return settings;
}

std::string read_git_settings_text(const std::filesystem::path& file) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error) || ::access(file.c_str(), R_OK) != 0) return {};
    return base::or_fail(unreadable, [&] { return base::read_file(file, max_settings_bytes); });
}

std::vector<GitSetting> load_git_settings(const std::filesystem::path& file) {
    const std::string text = read_git_settings_text(file);
    return text.empty() ? std::vector<GitSetting>{}
                        : parse_git_settings(text).value_or(std::vector<GitSetting>{});
}

}  // namespace folders
