#include "tools/source/deny_rules.h"

#include <algorithm>
#include <fnmatch.h>
#include <span>

#include "base/json_file.h"
#include "base/resolve.h"
#include "base/text.h"
#include "platform/program_home.h"

namespace source {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_rule_length = 2'000;

std::vector<std::string> steps_of(std::string_view path) {
    std::vector<std::string> steps;
    for (const std::string_view step : base::split(path, '/'))
        if (!step.empty() && step != ".") steps.emplace_back(step);
    return steps;
}

std::vector<std::string> pattern_of(std::string_view path) {
    std::vector<std::string> steps = steps_of(path);
    if (steps.size() > 1 && steps.back() == "**") steps.pop_back();  // "folder/**" is treated like "folder"
    return steps;
}

// Returns the path of a rule "Read(…)", "**" for "Read" alone, and an empty text for rules about other tools.
std::string_view path_in(std::string_view rule) {
    if (rule == "Read") return "**";
    if (!rule.starts_with("Read(") || !rule.ends_with(')')) return "";
    const std::string_view path = rule.substr(5, rule.size() - 6);
    return path.substr(path.starts_with("./") ? 2 : 0);
}

// Matches like a .gitignore, but ignores case. A matching folder includes everything below it.
bool matches(std::span<const std::string> pattern, std::span<const std::string> path) {
    std::size_t next = 0, at = 0;
    std::size_t after_stars = 0, tried = 0;  // where to continue if the part after "**" doesn't match
    while (next < pattern.size()) {
        if (pattern[next] == "**") {
            if (++next == pattern.size()) return at < path.size();
            after_stars = next;
            tried = at;
        } else if (at < path.size() &&
                   ::fnmatch(pattern[next].c_str(), path[at].c_str(), FNM_CASEFOLD) == 0) {
            ++next;
            ++at;
        } else {
            if (after_stars == 0 || tried >= path.size()) return false;
            next = after_stars;
            at = ++tried;
        }
    }
    return true;
}

}  // namespace

std::vector<std::string> read_deny_rules(const fs::path& program_home, const fs::path& project,
                                         std::string_view settings_folder) {
    std::vector<fs::path> files{program_home / "settings.json"};
    if (!project.empty()) {
        files.push_back(project / settings_folder / "settings.json");
        files.push_back(project / settings_folder / "settings.local.json");
    }
    std::vector<std::string> rules;
    for (const fs::path& file : files) {
        const Json settings = base::read_json_file(file);
        for (const std::string& rule : base::texts(base::member(settings, "permissions"), "deny")) {
            // Rules are passed on as command-line arguments.
            const bool is_rule = !rule.empty() && rule.size() <= max_rule_length && rule[0] != '-' &&
                                 rule.find('\0') == std::string::npos;
            if (is_rule && std::ranges::count(rules, rule) == 0) rules.push_back(rule);
        }
    }
    return rules;
}

DeniedFiles::DeniedFiles(const fs::path& claude_home, std::vector<fs::path> folders) {
    std::ranges::sort(folders);
    folders.erase(std::unique(folders.begin(), folders.end()), folders.end());
    for (const fs::path& folder : folders) {
        if (folder.empty()) continue;
        folders_.push_back(steps_of(folder.native()));
        for (const std::string& rule :
             read_deny_rules(claude_home, folder, platform::claude_home.default_folder))
            add(path_in(rule));
    }
}

void DeniedFiles::add(std::string_view path) {
    if (path.empty() || path[0] == '!') return;
    if (path.starts_with("~/")) {
        const fs::path home = platform::home_folder();
        for (const fs::path& name : {home, base::resolve(home)})
            rules_.push_back({pattern_of(name.native() + std::string{path.substr(1)}), true});
        return;
    }
    Steps steps = pattern_of(path);
    // A single name applies in every folder.
    if (steps.size() == 1 && path[0] != '/') steps.insert(steps.begin(), "**");
    rules_.push_back({std::move(steps), path.starts_with("//")});
}

bool DeniedFiles::has(const fs::path& inner) const {
    if (rules_.empty()) return false;
    const Steps steps = steps_of(inner.native());
    return std::ranges::any_of(folders_, [&](Steps whole) {
        whole.insert(whole.end(), steps.begin(), steps.end());
        return std::ranges::any_of(
            rules_, [&](const Rule& rule) { return matches(rule.steps, rule.is_absolute ? whole : steps); });
    });
}

}  // namespace source
