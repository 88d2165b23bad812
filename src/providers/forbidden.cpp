#include "providers/forbidden.h"

#include <algorithm>

#include "base/json_file.h"
#include "platform/folders.h"
#include "store/task_members.h"

namespace providers {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t longest_rule = 2'000;

}  // namespace

std::vector<std::string> forbidden_by_settings(const AgentRun& agent, std::string_view settings_folder) {
    std::vector<fs::path> files{platform::home_folder() / settings_folder / "settings.json"};
    // The person's own folder: a copy of it lacks them.
    if (const fs::path project = base::text(agent.task(), store::task::work_folder); !project.empty()) {
        files.push_back(project / settings_folder / "settings.json");
        files.push_back(project / settings_folder / "settings.local.json");
    }
    std::vector<std::string> rules;
    for (const fs::path& file : files) {
        const Json settings = base::read_json_file(file);
        for (const std::string& rule : base::texts(base::member(settings, "permissions"), "deny")) {
            // They become arguments.
            const bool is_rule = !rule.empty() && rule.size() <= longest_rule && rule[0] != '-' &&
                                 rule.find('\0') == std::string::npos;
            if (is_rule && std::ranges::count(rules, rule) == 0) rules.push_back(rule);
        }
    }
    return rules;
}

}  // namespace providers
