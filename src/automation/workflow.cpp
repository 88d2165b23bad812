#include "automation/workflow.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

#include "automation/rights.h"
#include "automation/workflow_run.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace automation {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_steps = 12;
constexpr std::size_t max_name_length = 80;
constexpr std::size_t max_question_length = 120;
constexpr std::size_t max_prompt_length = 8000;
constexpr std::size_t max_approval_length = 500;
constexpr std::size_t max_id_length = 119;

std::string trimmed(const Json& object, const char* member) {
    return std::string{base::trim(base::text(object, member))};
}

Json normalize_step(const Json& step) {
    if (is_approval(step)) return {{"kind", "approve"}, {"text", trimmed(step, "text")}};
    return {{"kind", "agent"}, {"agentId", base::text(step, "agentId")}, {"prompt", trimmed(step, "prompt")}};
}

// Whether the agent's account exists. An agent without a fixed account needs any connected one.
bool has_account(Connection& db, const Json& agent) {
    const std::string_view own_account = base::text(agent, "accountId");
    if (!own_account.empty() && own_account != "auto")
        return store::has_record(db, Table::accounts, own_account);
    return std::ranges::any_of(store::load_records(db, Table::accounts), [](const Record& account) {
        return base::text_equals(*account, "status", "connected");
    });
}

void check_agent_step(Connection& db, const Json& step, std::size_t number) {
    const Record agent = store::load_record_strict(db, Table::agents, base::text(step, "agentId"));
    if (!agent) throw Failure{fmt::format("Step {}: choose an agent", number)};
    if (!has_account(db, *agent)) {
        throw Failure{fmt::format("Step {}: the agent {} has no connected account", number,
                                  base::text(*agent, "name"))};
    }
    const std::size_t length = base::count_characters(base::text(step, "prompt"));
    if (length == 0 || length > max_prompt_length) {
        throw Failure{
            fmt::format("Step {}: write what the agent should do (at most 8000 characters)", number)};
    }
}

void check_steps(Connection& db, const std::vector<Json>& steps) {
    if (steps.empty() || steps.size() > max_steps) throw Failure{"A workflow has 1 to 12 steps"};
    if (std::ranges::all_of(steps, is_approval)) throw Failure{"Add at least one step for an agent"};
    for (std::size_t i = 0; i < steps.size(); ++i) {
        if (!is_approval(steps[i])) {
            check_agent_step(db, steps[i], i + 1);
        } else if (base::count_characters(base::text(steps[i], "text")) > max_approval_length) {
            throw Failure{fmt::format("Step {}: the approval text is too long", i + 1)};
        }
    }
}

bool is_weekday(const Json& day) {
    return day.is_number_integer() && day >= 1 && day <= 7;
}

void check_start(const Json& start) {
    if (!base::flag(start, "enabled")) return;
    if (!base::parse_clock_time(base::text(start, "time")))
        throw Failure{"Choose the time the workflow starts"};
    const Json& days = base::array(start, "days");
    if (days.empty() || !std::ranges::all_of(days, is_weekday))
        throw Failure{"Choose the days the workflow starts"};
}

Json normalize_start(const Json& start) {
    std::set<int> days;
    for (const Json& day : base::array(start, "days"))
        if (is_weekday(day)) days.insert(day.get<int>());
    return {{"enabled", base::flag(start, "enabled")},
            {"time", base::text(start, "time", "08:00")},
            {"days", days}};
}

std::string rights_id(std::string_view workflow) {
    return "workflow-rights:" + std::string{workflow};
}

// Stores the current rights of the workflow's agents. Keeps those of agents without a step, since an active
// run may still use them.
void save_accepted_rights(Connection& db, const Json& workflow) {
    const Record before = store::load_record(db, Table::settings, rights_id(base::text(workflow, "id")));
    Json rights = before ? base::member(*before, "agents") : Json::object();
    for (const Json& step : workflow["steps"]) {
        if (is_approval(step)) continue;
        const Record agent = store::load_record_strict(db, Table::agents, base::text(step, "agentId"));
        rights[std::string{base::text(step, "agentId")}] = rights_of(*agent);
    }
    store::save_record(db, Table::settings,
                       {{"id", rights_id(base::text(workflow, "id"))},
                        {"kind", "workflow-rights"},
                        {"agents", std::move(rights)}});
}

// Returns the id of the agent with this name, ignoring case, empty if there is none.
std::string find_agent(const std::vector<Record>& agents, std::string_view name) {
    const std::string lowercase_name = base::lower(base::trim(name));
    if (lowercase_name.empty()) return {};
    const auto found = std::ranges::find_if(agents, [&](const Record& agent) {
        return base::lower(base::trim(base::text(*agent, "name"))) == lowercase_name;
    });
    return found == agents.end() ? "" : std::string{base::text(**found, "id")};
}

// Returns the steps with only their known members.
std::vector<Json> normalized_steps(const Json& workflow) {
    const Json& steps = base::array(workflow, "steps");
    std::vector<Json> steps_to_save;
    std::ranges::transform(steps, std::back_inserter(steps_to_save), normalize_step);
    return steps_to_save;
}

}  // namespace

bool is_approval(const Json& step) {
    return base::text_equals(step, "kind", "approve");
}

std::optional<std::string> input_question(const Json& workflow) {
    const std::string question = trimmed(base::member(workflow, "input"), "label");
    if (question.empty()) return std::nullopt;
    return base::shorten(question, max_question_length);
}

void check_workflow(Connection& db, const Json& workflow) {
    const std::size_t length = base::count_characters(trimmed(workflow, "name"));
    if (length == 0 || length > max_name_length)
        throw Failure{"Give the workflow a name (at most 80 characters)"};
    check_steps(db, normalized_steps(workflow));
    check_start(base::member(workflow, "schedule"));
}

Json save_workflow(Connection& db, Json workflow, bool is_confirmed) {
    if (!workflow.is_object() && !workflow.is_null()) throw Failure{"Invalid workflow"};
    const Json& given = base::member(workflow, "id");
    const std::string id = !given.is_string() || given == "" ? std::string{workflow_prefix} + base::new_uuid()
                                                             : given.get<std::string>();
    if (!id.starts_with(workflow_prefix) || id.size() > max_id_length) throw Failure{"Invalid workflow"};
    check_workflow(db, workflow);
    const Json start = normalize_start(base::member(workflow, "schedule"));
    const bool starts_automatically = base::flag(start, "enabled");
    if (starts_automatically && !is_confirmed)
        throw Failure{"Confirm that the workflow starts by itself at its time"};

    const Record stored = store::load_record_strict(db, Table::settings, id);
    const std::int64_t now = base::now_seconds();
    const auto question = input_question(workflow);
    Json record = {{"id", id},
                   {"kind", "workflow"},
                   {"name", trimmed(workflow, "name")},
                   {"steps", normalized_steps(workflow)},
                   {"schedule", start},
                   {"input", question ? Json{{"label", *question}} : Json()},
                   {"createdAt", stored ? base::integer(*stored, "createdAt", now) : now},
                   {"updatedAt", now},
                   {"lastDate", stored ? base::member(*stored, "lastDate") : Json()}};
    // Set when a backup is restored: everything due until then counts as started.
    if (stored && stored->contains("lastSlot")) record["lastSlot"] = (*stored)["lastSlot"];
    store::Savepoint savepoint{db, "save_workflow"};
    store::save_record(db, Table::settings, record);
    if (starts_automatically) save_accepted_rights(db, record);
    savepoint.release();
    return record;
}

bool may_run_step(Connection& db, std::string_view workflow, const Json& agent) {
    const Record rights = store::load_record(db, Table::settings, rights_id(workflow));
    const std::string id{base::text(agent, "id")};
    return are_rights_accepted(rights ? base::member(base::member(*rights, "agents"), id) : Json(), agent);
}

Record load_workflow(Connection& db, std::string_view id) {
    Record workflow = store::load_record_strict(db, Table::settings, id);
    if (!workflow || !base::text_equals(*workflow, "kind", "workflow")) throw Failure{"Workflow not found"};
    return workflow;
}

Json delete_workflow(Connection& db, const std::string& id) {
    const Record workflow = load_workflow(db, id);
    if (is_workflow_active(db, id)) throw Failure{"Stop the running workflow first"};
    store::Savepoint savepoint{db, "delete_workflow"};
    for (const Record& run : runs_of_workflow(db, id))
        store::force_delete_record(db, Table::settings, base::text(*run, "id"));
    store::force_delete_record(db, Table::settings, rights_id(id));
    store::force_delete_record(db, Table::settings, id);
    savepoint.release();
    return *workflow;
}

Json export_workflow(Connection& db, const Json& workflow) {
    Json steps = Json::array();
    for (const Json& step : base::array(workflow, "steps")) {
        if (is_approval(step)) {
            steps.push_back({{"kind", "approve"}, {"text", base::member(step, "text")}});
            continue;
        }
        const Record agent = store::load_record(db, Table::agents, base::text(step, "agentId"));
        steps.push_back({{"kind", "agent"},
                         {"agentName", agent ? base::member(*agent, "name") : Json()},
                         {"agentRole", agent ? base::member(*agent, "role") : Json()},
                         {"prompt", base::member(step, "prompt")}});
    }
    return {{"tavrel", "workflow"},
            {"version", 1},
            {"name", base::member(workflow, "name")},
            {"input", base::member(workflow, "input")},
            {"steps", std::move(steps)}};
}

Json import_workflow(Connection& db, const Json& document) {
    if (!base::text_equals(document, "tavrel", "workflow"))
        throw Failure{"This file is not a Tavrel workflow"};
    const std::vector<Record> agents = store::load_records(db, Table::agents);
    const Json& given = base::array(document, "steps");
    Json steps = Json::array();
    for (std::size_t i = 0; i < std::min(max_steps, given.size()); ++i) {
        const Json& step = given[i];
        if (is_approval(step)) {
            steps.push_back({{"kind", "approve"},
                             {"text", base::shorten(base::text(step, "text"), max_approval_length)}});
        } else {
            const auto name = base::optional_text(step, "agentName");
            steps.push_back({{"kind", "agent"},
                             {"agentId", find_agent(agents, name.value_or(""))},
                             {"prompt", base::shorten(base::text(step, "prompt"), max_prompt_length)},
                             {"agentName", name ? Json(*name) : Json()}});
        }
    }
    if (steps.empty()) throw Failure{"This workflow file has no steps"};
    return {{"id", ""},
            {"name", base::shorten(base::text(document, "name"), max_name_length)},
            {"steps", std::move(steps)},
            {"schedule", {{"enabled", false}, {"time", "08:00"}, {"days", {1, 2, 3, 4, 5}}}},
            {"input", base::member(document, "input")}};
}

}  // namespace automation
