#pragma once

#include <span>

#include "accounts/methods.h"
#include "runs/preparation.h"
#include "runs/routing.h"

namespace runs {

// A request while it becomes a task. The steps read these members, and add members and context to the task.
// If a step throws, the request is refused and nothing of it is saved.
struct Preparation {
    store::Connection& db;
    const std::filesystem::path& profile;
    const Request& request;
    const Route route;
    const Json conversation;    // {header, organization}, and the messages that may be sent
    const store::Record agent;  // holds JSON null if there is no agent
    Json task;

    std::string_view project() const;  // empty: none
    const accounts::Method& method() const { return accounts::method_of(*route.account); }
    void add_context(std::string_view text);
};

// Whether the user confirms the data of a step together with a team: once for the whole team, or for each
// member. The tasks of a team then skip the step.
enum class TeamConfirmation { none, team, member };

struct PreparationStep {
    void (*add)(Preparation&);
    TeamConfirmation team_confirmation = TeamConfirmation::none;
};

// Registers the steps of all folders, in order of execution. Call once, before the first request.
void set_preparation_steps(std::span<const PreparationStep> steps);

// Takes only the steps with this value of `team_confirmation`.
void apply_steps(Preparation& preparation, TeamConfirmation team_confirmation);

// The steps of this folder.
void add_project_instructions(Preparation& preparation);
void add_memory(Preparation& preparation);
void add_imported_history(Preparation& preparation);  // if the request asks for it
void add_effort(Preparation& preparation);
void add_work_settings(Preparation& preparation);  // what the agent may do with files, programs and websites
void add_history_scope(Preparation& preparation);
void add_working_folder(Preparation& preparation);
void add_project_sources(Preparation& preparation);
void add_earlier_summary(Preparation& preparation);
void add_request_options(Preparation& preparation);

}  // namespace runs
