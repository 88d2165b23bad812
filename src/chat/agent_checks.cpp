#include "chat/agent_checks.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "programs/program_names.h"
#include "runs/routing.h"
#include "runs/work_settings.h"
#include "store/chats/organization.h"
#include "store/page/pictures.h"
#include "store/records.h"
#include "store/rights.h"

namespace chat {

namespace {

using store::Connection;
using store::Table;

void require(bool condition, const char* message) {
    if (!condition) throw Failure{message};
}

template <std::size_t count>
bool is_one_of(std::string_view word, const char* const (&words)[count]) {
    return std::ranges::any_of(words, [&](const char* known) { return word == known; });
}

bool is_short_text(const Json& value, std::size_t max_bytes) {
    return value.is_string() && value.get_ref<const std::string&>().size() <= max_bytes;
}

bool exists(Connection& db, Table table, const Json& id) {
    return id.is_string() && store::has_record(db, table, id.get_ref<const std::string&>());
}

// Whether all names are skills of skills/library.cpp. The list is repeated because this folder doesn't depend
// on that one.
bool are_built_in_skills(const Json& names) {
    static constexpr const char* skills[] = {
        "web-qa",         "bug-fix",         "code-review",     "spend-audit",        "daily-brief",
        "data-quality",   "release-notes",   "invoice-check",   "meeting-notes",      "offer-writing",
        "customer-reply", "contract-review", "security-review", "accessibility-audit"};
    if (names.is_null()) return true;
    return names.is_array() && names.size() <= std::size(skills) &&
           std::ranges::all_of(names, [&](const Json& name) {
               return name.is_string() && is_one_of(name.get_ref<const std::string&>(), skills);
           });
}

bool are_tool_switches(const Json& tools) {
    if (!tools.is_object()) return true;
    return std::ranges::all_of(tools.items(), [](const auto& item) {
        return std::ranges::count(runs::tool_switches, item.key()) > 0 && item.value().is_boolean();
    });
}

bool are_plugins(const Json& plugins) {
    if (plugins.is_null()) return true;
    return plugins.is_array() && plugins.size() <= 100 && std::ranges::all_of(plugins, [](const Json& name) {
               return is_short_text(name, 200) && name != "";
           });
}

bool is_avatar(const Json& avatar) {
    if (!avatar.is_string()) return true;
    const std::string_view text = avatar.get_ref<const std::string&>();
    return text.size() <= 6'291'456 && (!text.starts_with("data:") || store::is_picture(text));
}

void check_rights(const Json& agent) {
    require(base::text(agent, "permission", "read-only") ==
                store::agent_permission_value(store::rights_of_agent(agent)),
            "Permission must be read-only, work, ask or full");
    programs::parse_program_names(base::member(agent, "allowedCommands"));
    require(are_built_in_skills(base::member(agent, "tavrelSkills")),
            "Choose skills from the Tavrel skill list");
}

void check_model(Connection& db, const Json& agent) {
    const std::string_view id = base::text(agent, "accountId");
    const store::Record account =
        id.empty() || id == "auto" ? nullptr : store::load_record(db, Table::accounts, id);
    require(!account || runs::model_fits_method(base::text(*account, "method"), base::text(agent, "model")),
            runs::wrong_provider);
    require(store::is_effort(base::member(agent, "effort")),
            "Effort must be low, medium, high, xhigh or max");
}

void check_options(const Json& agent) {
    const Json& kit = base::member(agent, "promotionKit");
    require(kit.is_null() || kit.is_boolean(), "Marketing kit selection must be on or off");
    require(is_one_of(base::text(agent, "historyAccess", "project"), {"project", "all", "off"}),
            "History access must be project, all or off");
}

// Checks the other agents, the channels and the accounts that the agent refers to.
void check_references(Connection& db, const Json& agent) {
    const std::string_view own_id = base::text(agent, "id");
    const auto is_other_agent = [&](const Json& id) { return id != own_id && exists(db, Table::agents, id); };
    const Json& juniors = base::array(agent, "juniors");
    require(juniors.size() <= 3, "An agent can have at most 3 juniors");
    require(std::ranges::all_of(juniors, is_other_agent), "Juniors must be other existing agents");

    const std::string_view command = base::text(agent, "testCommand");
    require(base::count_characters(command) <= 300 && command.find_first_of("\r\n") == std::string_view::npos,
            "The check command must be one line up to 300 characters");

    const Json& channels = base::array(agent, "publishChannels");
    const auto is_channel = [&](const Json& id) {
        return id.is_string() && id.get_ref<const std::string&>().starts_with("publish-channel:") &&
               exists(db, Table::settings, id);
    };
    require(channels.size() <= 10, "An agent can have up to ten channels");
    require(std::ranges::all_of(channels, is_channel), "Publishing channels must be existing channels");

    const Json& fallbacks = base::array(agent, "fallbackAccounts");
    const auto is_account = [&](const Json& id) { return exists(db, Table::accounts, id); };
    require(fallbacks.size() <= 4 && std::ranges::all_of(fallbacks, is_account),
            "Fallback accounts must be up to 4 existing accounts");

    const std::string_view advisor = base::text(agent, "advisorId");
    require(advisor.empty() || is_other_agent(advisor), "The advisor must be another existing agent");
}

}  // namespace

void check_agent(Connection& db, const Json& agent) {
    check_rights(agent);
    check_model(db, agent);
    check_options(agent);
    check_references(db, agent);
    require(are_tool_switches(base::member(agent, "tools")), "Unknown tool switch");
    require(are_plugins(base::member(agent, "plugins")), "Choose up to 100 plugins by name");
    require(is_avatar(base::member(agent, "avatar")),
            "Use a catalog avatar or PNG/JPEG/WebP/GIF up to 4 MiB");
}

}  // namespace chat
