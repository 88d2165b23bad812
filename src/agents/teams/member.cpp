#include "agents/teams/member.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/record.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/text.h"
#include "programs/program_names.h"
#include "providers/agent_programs.h"
#include "store/agent_record.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace teams {

namespace {

using store::Record;
using store::Table;

constexpr std::size_t max_model_bytes = 179;

// Whether the account is connected and accepts files, since members receive those of the request.
bool can_take_part(const Json& account) {
    return accounts::method_of(account).files && base::text_equals(account, "status", "connected");
}

Json account_of(store::Connection& db, const Json& agent, const Json& lead, std::string_view name) {
    const Record own = store::load_record_strict(db, Table::accounts, base::text(agent, "accountId"));
    if (!own && lead.is_null()) {
        throw Failure{fmt::format(
            "{} nemá v nastavení vybraný účet. Nastav mu účet a model, pak tým spusť znovu.", name)};
    }
    Json account = own ? *own : base::member(lead, "account");
    if (!can_take_part(account)) {
        throw Failure{
            fmt::format("{} má nastavený účet {}, který není připojený Codex, Claude ani agent přes ACP. "
                        "Vyber mu v chatu "
                        "nebo v nastavení připojený účet, pak tým spusť znovu.",
                        name, base::text(account, "alias", "bez názvu"))};
    }
    if (accounts::reads_projects(account)) {
        throw Failure{
            "Teams currently use bounded text and reviewed skills only. Choose chat execution for this "
            "account."};
    }
    return account;
}

// Returns the member's model. Empty: the default of the agent program.
std::string model_of(const Json& agent, const Json& account, const Json& lead, std::string_view name,
                     bool is_chosen) {
    const std::string_view own = base::text(agent, "model");
    if (is_chosen && own.empty()) return {};
    if (!base::trim(own).empty() && own.size() <= max_model_bytes) return std::string{own};
    if (!lead.is_null() && base::member(account, "id") == base::member(base::member(lead, "account"), "id"))
        return std::string{base::text(lead, "model")};
    throw Failure{
        fmt::format("{} nemá v nastavení vybraný model. Nastav mu model, pak tým spusť znovu.", name)};
}

Json capabilities(store::Connection& db, const Json& agent, const Json& account,
                  const std::vector<std::string>& allowed_programs) {
    const store::Rights rights = store::rights_of_agent(agent);
    const bool is_unconfined = store::may_leave_its_folder(rights);
    const Json& tools = base::member(agent, "tools");
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    const std::pair<const char*, bool> all[] = {
        {"files", store::may_change_files(rights)},
        {"read-files", !store::may_change_files(rights)},
        {"web", is_unconfined && base::flag(tools, "web", true)},
        {"browser", is_unconfined && base::flag(tools, "browser", true) &&
                        !accounts::method_of(account).browser.empty()},
        {"marketing", store::does_promotion(db, agent)},
        {"attachments", true},
        {"make-pictures", is_unconfined && program && program->generates_images},
        {"run-programs", is_unconfined || !allowed_programs.empty()},
    };
    Json can = Json::array();
    for (const auto& [capability, is_available] : all)
        if (is_available) can.push_back(capability);
    return can;
}

// Returns the accounts with which a member may continue when its own is used up.
Json list_fallback_accounts(store::Connection& db, const Json& agent, const Json& account, const Json& lead) {
    const bool has_own = store::has_record(db, Table::accounts, base::text(agent, "accountId"));
    Json fallbacks = Json::array();
    for (const std::string& id :
         base::texts(has_own ? agent : base::member(lead, "agent"), "fallbackAccounts")) {
        const Record fallback = store::load_record(db, Table::accounts, id);
        if (!fallback || base::member(*fallback, "id") == base::member(account, "id") ||
            accounts::reads_projects(*fallback) || !accounts::method_of(*fallback).agent)
            continue;
        fallbacks.push_back({{"id", base::member(*fallback, "id")},
                             {"alias", base::member(*fallback, "alias")},
                             {"method", base::member(*fallback, "method")},
                             {"binding", accounts::connection_fingerprint(*fallback)}});
    }
    return fallbacks;
}

}  // namespace

// Returns the task members that the preparation steps have added for the agent.
Json MemberSnapshots::build_context(const Record& agent, const Json& account, const std::string& model) {
    const runs::Request request{.agent = std::string{base::text(*agent, "id")}, .prompt = objective_};
    runs::Preparation preparation{
        .db = db_,
        .profile = profile_,
        .request = request,
        .route = {.account = std::make_shared<const Json>(account), .model = model, .reason = {}},
        .conversation = {{"header", Json::object()}, {"organization", {{"projectId", project_}}}},
        .agent = agent,
        .task = {
            {"model", model},
            {store::task::account, account},
            {store::task::mode, store::may_change_files(store::rights_of_agent(*agent)) ? "work" : "chat"}}};
    if (!shared_context_) {
        apply_steps(preparation, runs::TeamConfirmation::team);
        shared_context_ = base::text(preparation.task, "projectContext");
    }
    preparation.task.update({{"projectContext", *shared_context_}, {"agentId", request.agent}});
    apply_steps(preparation, runs::TeamConfirmation::member);
    return std::move(preparation.task);
}

Record MemberSnapshots::find_agent(const std::string& id) {
    const Record agent = store::load_record_strict(db_, Table::agents, id);
    if (!agent) throw Failure{"Choose an existing agent"};
    const Json& route = base::member(routes_, id);
    if (!route.is_object()) return agent;
    Json chosen = *agent;
    for (const char* const member : {"accountId", "model"})
        chosen[member] = base::text(route, member);
    return std::make_shared<const Json>(std::move(chosen));
}

Json MemberSnapshots::create(const std::string& id, const Json& lead) {
    const std::string lowered = base::lower(id);
    if (lowered == "zozeva" || lowered == "ovrela")
        throw Failure{"Zozeva and OVRELA are outside this team workflow"};
    const Record agent = find_agent(id);
    const std::string_view name = base::text(*agent, "name", id);
    const Json account = account_of(db_, *agent, lead, name);
    const std::string model = model_of(*agent, account, lead, name, base::member(routes_, id).is_object());
    const Json context = build_context(agent, account, model);

    const store::Rights rights = store::rights_of_agent(*agent);
    const bool is_work = store::may_change_files(rights);
    const std::vector<std::string> programs =
        is_work ? programs::parse_program_names(base::member(*agent, store::task::allowed_programs))
                : std::vector<std::string>{};
    const Json& skills = base::array(context, store::task::skill_packages);
    const Json& connections = base::array(context, "connectionBindings");
    return {
        {"agent", *agent},
        {"account", account},
        {"model", model},
        {"permission", store::agent_permission_value(std::min(rights, store::Rights::files))},
        {store::task::access, store::run_access_value(rights)},
        {"can", capabilities(db_, *agent, account, programs)},
        {store::task::allowed_programs, programs},
        // Skills and connections were reviewed for this account only.
        {"backups", skills.empty() && connections.empty() ? list_fallback_accounts(db_, *agent, account, lead)
                                                          : Json::array()},
        {"projectContext", base::member(context, "projectContext")},
        {"environmentBindings", base::array(context, "environmentBindings")},
        {"connectionBindings", connections},
        {"tavrelSkills", base::array(context, "tavrelSkills")},
        {store::task::skill_packages, skills}};
}

Json restrict_to_current_rights(Json member, const Json& agent) {
    Json& confirmed_agent = member["agent"];
    for (const auto& [tool, is_on] : base::member(agent, "tools").items())
        if (is_on == false) confirmed_agent["tools"][tool] = false;
    const store::Rights current_rights = store::rights_of_agent(agent);
    if (current_rights < store::rights_of_agent(confirmed_agent)) {
        confirmed_agent["permission"] = store::agent_permission_value(current_rights);
        member["permission"] = store::agent_permission_value(std::min(current_rights, store::Rights::files));
    }
    const Json& allowed = base::array(agent, store::task::allowed_programs);
    Json& programs = confirmed_agent[store::task::allowed_programs];
    if (programs.is_array())
        std::erase_if(programs.get_ref<Json::array_t&>(),
                      [&](const Json& program) { return std::ranges::count(allowed, program) == 0; });
    return member;
}

}  // namespace teams
