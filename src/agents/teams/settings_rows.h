#pragma once

#include "store/settings_rows.h"

namespace teams {

inline const Json& agent_of(const Json& member) {
    return base::member(member, "agent");
}

// Reduces a team run to its members and progress. Everything else is in the members' tasks or only needed by
// the next stage.
inline void shorten_team(Json& run) {
    Json shown = Json::object();
    for (const char* const member :
         {"id", "kind", "status", "createdAt", "finishedAt", "error", "originConversation", "stage",
          "activeTaskId", "taskIds", "order", "step", "round", "alone", "planningRetried"}) {
        if (run.contains(member)) shown[member] = run[member];
    }
    const Json& snapshot = base::member(run, "snapshot");
    const auto name = [](const Json& member) {
        return Json{{"id", base::member(agent_of(member), "id")},
                    {"name", base::member(agent_of(member), "name")}};
    };
    shown["projectId"] = base::member(snapshot, "projectId");
    shown["lead"] = name(base::member(snapshot, "lead"));
    Json& workers = shown["workers"] = Json::array();
    for (const Json& worker : base::array(snapshot, "workers"))
        workers.push_back(name(worker));
    run = std::move(shown);
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "team-run:",
     .kind = "team-run",
     .write_error = "Team executions require their own scope preview and confirmation",
     .cached = store::rewrite_row<shorten_team>,
     .on_interrupted =
         [](Json& row) {
             row["error"] =
                 "Application restarted. Team stages do not resume automatically; review completed outputs "
                 "before starting again.";
         },
     .on_restored =
         [](Json& row) {
             if (!base::text_equals(row, "status", "running")) return;
             row["status"] = "interrupted";
             row["error"] =
                 "Restored team run does not resume automatically. Review its outputs before starting a new "
                 "run.";
         }},
};

}  // namespace teams
