#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Parses the instructions for the app in the lead's answers.
namespace teams {

// Work for the worker with this index.
struct Assignment {
    std::size_t worker;
    std::string text;
};

struct Plan {
    bool is_solo = false;                 // the lead works without the others
    std::vector<Assignment> assignments;  // in the order of execution
    Json json;                            // as the lead wrote it
};

// Fails with a message that tells what is wrong with the plan.
Plan read_plan(std::string_view answer, const Json& workers);

// Returns the workers who have to correct their results, each with the lead's note. Empty if there are none.
std::vector<Assignment> read_returns(std::string_view answer, const Json& workers);
std::string remove_returns(std::string_view answer);

// Returns the part of a member's answer that is meant for the user. Most answers are for the other members.
std::string text_for_user(std::string_view stage, std::string_view answer);

}  // namespace teams
