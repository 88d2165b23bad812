#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Markdown texts that an agent keeps for the user, such as a marketing plan. At most 12 for each agent, each
// with its last 10 versions.
namespace planning {

std::vector<store::Record> plans_of(store::Connection& db, std::string_view agent);  // latest first
Json plan_texts(const std::vector<store::Record>& plans);  // [{title, text, updatedAt}], for the agent
Json all_plans(store::Connection& db);                     // of all agents, without earlier versions

// Saves the agent's plan with this title, or a new one, and returns it. `by` is "user" or "agent".
Json save_plan(store::Connection& db, std::string_view agent, std::string_view title, std::string_view text,
               std::string_view by);

// Changes by the user to an existing plan.
void rename_plan(store::Connection& db, std::string_view agent, std::string_view id, std::string_view title);
void delete_plan(store::Connection& db, std::string_view agent, std::string_view id);
Json restore_plan(store::Connection& db, std::string_view agent, std::string_view id, const Json& version);
// A step of a plan, such as "- [ ] Book the hall": its text without formatting, and its index among steps
// with the same text.
struct Step {
    std::string_view text;
    std::int64_t occurrence = 0;
};
// Marks a step as done or open. Successive marks add only one version, because the text stays the same.
Json tick_step(store::Connection& db, std::string_view agent, std::string_view id, const Step& step,
               bool done);

// Returns a paragraph of the agent's instructions that contains only the titles.
std::string describe_plans(const std::vector<store::Record>& plans);

}  // namespace planning
