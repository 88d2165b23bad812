// Commands for the to-dos and plans that the user and the agents share.
#include "app/commands/areas.h"
#include "app/services.h"
#include "automation/reports.h"
#include "base/failure.h"
#include "base/members.h"
#include "base/text.h"
#include "planning/plans.h"
#include "planning/todos.h"
#include "store/records.h"

namespace app {

namespace {

using store::Connection;
using store::Record;
using store::Table;

// To-dos

Json list_todos(Connection& db, const Json&) {
    return planning::load_todos(db);
}

Json save_todo(Connection& db, const Json& payload) {
    return planning::save_todo(db, payload, "user");
}

Json delete_todo(Connection& db, const Json& payload) {
    planning::delete_todo(db, required_text(payload, "id", "Unknown task"));
    return true;
}

Json clear_done(Connection& db, const Json&) {
    return planning::clear_done_todos(db);
}

// Data shown next to the to-dos

Json list_notes(Connection& db, const Json&) {
    Json notes = Json::array();
    for (const Record& note : store::load_records(db, Table::memory)) {
        const std::string_view text = base::text(*note, "text");
        Json shown = base::members(*note, {"id", "projectId", "scope", "kind", "source", "generated"});
        shown.update({{"chars", base::count_characters(text)}, {"text", base::first_characters(text, 600)}});
        notes.push_back(std::move(shown));
    }
    return notes;
}

Json list_plans(Connection& db, const Json&) {
    return planning::all_plans(db);
}

Json directory(Connection& db, const Json&) {
    Json agents = Json::array();
    for (const Record& agent : store::load_records(db, Table::agents))
        agents.push_back(base::members(*agent, {"id", "name", "projects"}));
    Json projects = Json::array();
    for (const Record& project : store::load_records(db, Table::projects))
        projects.push_back(base::members(*project, {"id", "name"}));
    return {{"agents", std::move(agents)}, {"projects", std::move(projects)}};
}

Json templates(Connection& db, const Json&) {
    const Record row = store::load_record(db, Table::settings, "prompt-templates");
    return row ? base::member(*row, "items") : Json();
}

Json schedules(Connection& db, const Json&) {
    Json found = Json::array();
    for (const Record& row : store::load_records(db, Table::settings)) {
        if (base::text_equals(*row, "kind", "schedule") || base::text(*row, "id").starts_with("schedule:"))
            found.push_back(*row);
    }
    return found;
}

// Returns the chats to which schedules have reported.
Json report_chats(Services& services, const Json&) {
    return automation::report_chats(*services.workspace);
}

// Plans

std::string_view agent_of(const Json& payload) {
    return base::text(payload, "agentId");
}

Json plans_of_agent(Connection& db, const Json& payload) {
    Json plans = Json::array();
    for (const Record& plan : planning::plans_of(db, agent_of(payload)))
        plans.push_back(*plan);
    return plans;
}

Json save_plan(Connection& db, const Json& payload) {
    const std::string_view title = base::text(payload, "title");
    planning::rename_plan(db, agent_of(payload), base::text(payload, "id"), title);
    return planning::save_plan(db, agent_of(payload), title, base::text(payload, "text"), "user");
}

Json delete_plan(Connection& db, const Json& payload) {
    planning::delete_plan(db, agent_of(payload), base::text(payload, "id"));
    return true;
}

Json restore_plan(Connection& db, const Json& payload) {
    return planning::restore_plan(db, agent_of(payload), base::text(payload, "id"),
                                  base::member(payload, "version"));
}

Json tick_step(Connection& db, const Json& payload) {
    return planning::tick_step(db, agent_of(payload), base::text(payload, "id"),
                               {base::text(payload, "step"), base::integer(payload, "at")},
                               base::flag(payload, "done"));
}

}  // namespace

std::vector<Command> planning_commands() {
    return {
        {"todo_action", action_and_payload,
         Actions{"Unknown task action",
                 {
                     {"list", list_todos},
                     {"save", save_todo},
                     {"delete", delete_todo},
                     {"clearDone", clear_done},
                     {"notes", list_notes},
                     {"plans", list_plans},
                     {"directory", directory},
                     {"templates", templates},
                     {"schedules", schedules},
                     {"reportChats", report_chats},
                 }}},
        {"plan_action", action_and_payload,
         Actions{"Unknown plan action",
                 {
                     {"list", plans_of_agent},
                     {"save", save_plan},
                     {"delete", delete_plan},
                     {"restore", restore_plan},
                     {"tick", tick_step},
                 }}},
    };
}

}  // namespace app
