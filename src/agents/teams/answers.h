#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// What the lead tells the program in its answers.
namespace teams {

// Work for a worker, named by its place among them.
struct Assignment {
    std::size_t worker;
    std::string text;
};

struct Plan {
    bool alone = false;                   // the lead works without the others
    std::vector<Assignment> assignments;  // in the order in which they are carried out
    Json json;                            // as the lead wrote it
};

// Fails with the sentence that tells what is wrong with it.
Plan read_plan(std::string_view answer, const Json& workers);

// The workers to whom the lead hands their results back, each with what is wrong; empty when there are none.
std::vector<Assignment> read_returns(std::string_view answer, const Json& workers);
std::string without_returns(std::string_view answer);

// What a member has written for the person. Most of it is for the others.
std::string words_for_person(std::string_view stage, std::string_view answer);

}  // namespace teams
