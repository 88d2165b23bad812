#pragma once

#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"

// Workflows: settings rows with steps that agents carry out one after the other. Approval steps in between
// wait for the user.
namespace automation {

inline constexpr std::string_view workflow_prefix = "workflow:";
// The page that notifications open.
inline const Json workflows_route = {{"screen", "library"}, {"tab", "workflows"}};

bool is_approval(const Json& step);
std::optional<std::string> input_question(const Json& workflow);  // answered by the user at each start

// Fails with the message of the first rule that is violated.
void check_workflow(store::Connection& db, const Json& workflow);

// Saves the workflow and returns the saved record. For one that starts by itself, also stores the current
// rights of its agents, which the user accepts with it.
Json save_workflow(store::Connection& db, Json workflow, bool is_confirmed);

// Whether the agent may carry out a step without asking if the workflow has started by itself.
bool may_run_step(store::Connection& db, std::string_view workflow, const Json& agent);

// Fails with "Workflow not found".
store::Record load_workflow(store::Connection& db, std::string_view id);

// Deletes the workflow and its runs. Returns the deleted record.
Json delete_workflow(store::Connection& db, const std::string& id);

// File format for other workspaces, with the names of agents instead of ids. A workflow that was read isn't
// saved yet.
Json export_workflow(store::Connection& db, const Json& workflow);
Json import_workflow(store::Connection& db, const Json& document);

}  // namespace automation
