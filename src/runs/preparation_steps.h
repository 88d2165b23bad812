#pragma once

#include <span>

#include "accounts/methods.h"
#include "runs/preparation.h"
#include "runs/routing.h"

namespace runs {

// A request while it becomes a task. Its steps read what they need here and add members and context to the
// task; one that fails refuses the request, and nothing of it stays.
struct Preparation {
    store::Connection& db;
    const std::filesystem::path& profile;
    const Request& request;
    const Route route;
    const Json conversation;    // {header, organization}, with the messages that may go along
    const store::Record agent;  // JSON null without one
    Json task;

    std::string_view project() const;  // empty: none
    const accounts::Method& method() const { return accounts::method_of(*route.account); }
    void add_context(std::string_view text);
};

// What a team's members know is confirmed with the team: some of it is the same for all of them, some is each
// agent's own. Their tasks don't ask for it again.
enum class Confirms { nothing, team, member };

struct PreparationStep {
    void (*add)(Preparation&);
    Confirms with = Confirms::nothing;
};

// What every room adds to a request, in this order. Handed over once, before the first request.
void set_preparation_steps(std::span<const PreparationStep> steps);

// Those steps alone that are confirmed so.
void take_steps(Preparation& preparation, Confirms with);

// What this room adds.
void add_project_instructions(Preparation& preparation);
void add_memory(Preparation& preparation);
void add_imported_history(Preparation& preparation);  // where the request asks for it
void add_effort(Preparation& preparation);
void add_work_settings(Preparation& preparation);  // what the agent may do with files, programs and websites
void add_history_scope(Preparation& preparation);
void add_working_folder(Preparation& preparation);
void add_project_sources(Preparation& preparation);
void add_earlier_summary(Preparation& preparation);
void add_choices(Preparation& preparation);  // what was chosen for this request alone

}  // namespace runs
