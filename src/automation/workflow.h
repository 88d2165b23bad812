#pragma once

#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"

// A workflow is a settings row: steps that agents take one after the other, with the person's yes in between
// where they want to be asked.
namespace automation {

inline constexpr std::string_view workflow_prefix = "workflow:";
inline const Json place_of_workflows = {{"screen", "library"}, {"tab", "workflows"}};  // in the window

bool is_approval(const Json& step);
std::optional<std::string> question_of(const Json& workflow);  // that the person answers at each start

// Fails with the sentence of the first rule that does not hold.
void check_workflow(store::Connection& db, const Json& workflow);

// Gives the record as written. One that starts by itself keeps what the person accepts with it: the rights
// that its agents have now.
Json save_workflow(store::Connection& db, Json workflow, bool is_confirmed);

// Whether its agent may take a step of a start that nobody asked for.
bool may_take_step(store::Connection& db, std::string_view workflow, const Json& agent);

// Fails with "Workflow not found".
store::Record load_workflow(store::Connection& db, std::string_view id);

// With its runs. Gives the record as it was.
Json delete_workflow(store::Connection& db, const std::string& id);

// As a file for another workspace: it names the agents and knows no ids. What is read is not saved yet.
Json write_workflow_file(store::Connection& db, const Json& workflow);
Json read_workflow_file(store::Connection& db, const Json& document);

}  // namespace automation
