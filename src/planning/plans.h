#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Named texts in Markdown that an agent keeps for the person, such as a marketing plan: at most 12 for each
// agent, each with the ten texts that it had before.
namespace planning {

std::vector<store::Record> plans_of(store::Connection& db, std::string_view agent);  // the latest first
Json plan_texts(const std::vector<store::Record>& plans);  // [{title, text, updatedAt}], for the agent
Json all_plans(store::Connection& db);                     // of all agents, without earlier texts

// Writes the agent's plan of that title, or a new one; `by` is "user" or "agent". Gives it as it is then.
Json save_plan(store::Connection& db, std::string_view agent, std::string_view title, std::string_view text,
               std::string_view by);

// The person's changes of a plan that is there.
void rename_plan(store::Connection& db, std::string_view agent, std::string_view id, std::string_view title);
void delete_plan(store::Connection& db, std::string_view agent, std::string_view id);
Json restore_plan(store::Connection& db, std::string_view agent, std::string_view id, const Json& version);
// One of the steps, "- [ ] Book the hall": its words without the signs of their format, and which one it is
// where several have the same.
struct Step {
    std::string_view words;
    std::int64_t at = 0;
};
// Marks it. The earlier texts stay: the plan says the same as before.
Json tick_step(store::Connection& db, std::string_view agent, std::string_view id, const Step& step,
               bool done);

// A paragraph of the agent's instructions, with the titles alone.
std::string describe_plans(const std::vector<store::Record>& plans);

}  // namespace planning
