#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// How a team's work goes on: the lead plans, its workers carry out their assignments one after another, the
// lead checks them, hands back once what is not good enough, and answers. Nothing here reads or writes
// anything but its arguments.
namespace teams {

// A member's next task.
struct Turn {
    std::string_view stage;
    Json member;
    std::string prompt;
    Json more = Json::object();  // members of its record
};

struct Known {
    std::vector<store::Record> tasks;  // of the team, oldest first
    std::string plugins;               // of the user's own agent program
    std::string cut_results;           // the sentence that tells of them
};

struct Step {
    Json run;                  // as it is from now on
    std::optional<Turn> next;  // none: the team is done
};

Turn first_turn(const Json& snapshot, std::string_view plugins);

// A worker that failed hands that in, and the others go on. Nobody else may fail.
bool can_follow(const Json& task);

// What follows from the end of the task that the team waited for. Fails with the sentence that says why the
// team can't go on.
Step next_step(Json run, const Json& task, const Known& known);

}  // namespace teams
