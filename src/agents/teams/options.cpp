#include "agents/teams/options.h"

#include <algorithm>

#include "base/text.h"

namespace teams {

namespace {

constexpr const char* known_groups[] = {"files", "web", "browser", "marketing", "attachments"};
const std::vector<std::string> default_groups = {"files", "web", "attachments"};
constexpr std::size_t max_plugins = 10;

const Json& options_of(const Json& run, std::string_view stage) {
    if (stage == stage::worker)
        return element_or_null(base::member(run, "assignmentOptions"), number(run, "workerIndex"));
    return base::member(run, stage == stage::review ? "reviewOptions" : "");
}

bool has_any_worker(const Json& run, std::string_view group) {
    return std::ranges::any_of(base::array(run, "assignmentOptions"), [&](const Json& options) {
        return std::ranges::count(base::texts(options, "tools"), group) > 0;
    });
}

}  // namespace

Json tool_groups(const Json& options) {
    const Json& tools = base::member(options, "tools");
    if (tools == true) return default_groups;
    if (tools.is_array() && !tools.empty()) {
        Json groups = Json::array();
        for (const char* const group : known_groups)
            if (std::ranges::count(tools, Json(group)) > 0) groups.push_back(group);
        return groups;
    }
    if (!base::array(options, "plugins").empty()) return default_groups;
    return tools == false || tools.is_array() ? Json::array() : Json();
}

std::vector<std::string> plugin_names(const Json& options) {
    std::vector<std::string> names;
    for (const std::string& text : base::texts(options, "plugins")) {
        const std::string_view name = base::first_characters(base::trim(text), 120);
        if (!name.empty() && names.size() < max_plugins) names.emplace_back(name);
    }
    return names;
}

Json worker_options(const Json& plan, const Json& workers) {
    const Json& assignments = base::array(plan, "assignments");
    Json all = Json::array();
    for (const Json& worker : workers) {
        const auto assignment = std::ranges::find_if(
            assignments, [&](const Json& one) { return base::member(one, "agentId") == agent_id(worker); });
        const Json& chosen = assignment == assignments.end() ? Json() : *assignment;
        Json options = lead_options(chosen);
        options["after"] = base::flag(chosen, "after", true);
        all.push_back(std::move(options));
    }
    return all;
}

Json lead_options(const Json& options) {
    return {{"tools", tool_groups(options)}, {"plugins", plugin_names(options)}};
}

bool Tools::has(std::string_view group) const {
    return std::ranges::count(groups, group) > 0;
}

Tools tools_of(const Json& run, std::string_view stage, const Json& member) {
    const Json& options = options_of(run, stage);
    Tools tools{.plugins = base::texts(options, "plugins")};
    if (base::member(options, "tools").is_array()) {
        tools.groups = base::texts(options, "tools");
    } else if (stage != stage::planning && may_change_files(member)) {
        tools.groups = default_groups;
    }
    if (stage != stage::review) return tools;

    // The lead has to see everything that the workers used.
    const std::pair<const char*, bool> needed[] = {
        {"files", may_change_files(member) || base::flag(run, "filesChanged")},
        {"marketing", has_any_worker(run, "marketing")},
        {"attachments", base::flag(run, "alone") || has_any_worker(run, "attachments")},
    };
    for (const auto& [group, is_needed] : needed)
        if (is_needed && !tools.has(group)) tools.groups.emplace_back(group);
    return tools;
}

Json publishing_channels(const Json& run) {
    Json channels = Json::array();
    const auto add = [&](const Json& member) {
        for (const Json& channel : base::array(base::member(member, "agent"), "publishChannels"))
            add_once(channels, channel);
    };
    add(lead_of(run));
    for (const Json& worker : workers_of(run))
        add(worker);
    return channels;
}

}  // namespace teams
