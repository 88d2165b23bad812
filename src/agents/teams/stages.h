#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Stages of a team's work: the lead plans, the workers carry out their assignments one after another, and the
// lead checks the results, sends insufficient ones back once, and answers. These functions access nothing but
// their arguments.
namespace teams {

// Next task of a member.
struct MemberTask {
    std::string_view stage;
    Json member;
    std::string prompt;
    Json more = Json::object();  // additional members of the task's record
};

struct TeamContext {
    std::vector<store::Record> tasks;  // of the team, oldest first
    std::string plugins;               // names of the plugins in the user's own agent program
    std::string truncation_note;       // note for answers that are based on shortened results
};

struct Step {
    Json run;                        // updated team run
    std::optional<MemberTask> next;  // nullopt if the team is done
};

MemberTask first_task(const Json& snapshot, std::string_view plugins);

// Whether the team can continue after the task. If a worker fails, its error becomes its result; the lead may
// not fail.
bool can_continue(const Json& task);

// Returns what follows the finished task. Fails with the reason if the team can't continue.
Step next_step(Json run, const Json& task, const TeamContext& context);

}  // namespace teams
