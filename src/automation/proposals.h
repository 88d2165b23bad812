#pragma once

#include "agents/requests.h"
#include "providers/agent_run.h"

// An agent sets up no schedule by itself. What it suggests is a settings row until the person has answered
// the card in the chat.
namespace automation {

// What agents ask for with propose_schedule (agents/requests.h).
void keep_schedule_proposals(agents::EndedRun& run, const std::vector<Json>& requests);
std::string tell_regular_checks(const providers::AgentRun& agent);

// The person's answers, each once. Fail with the sentence that says why it is too late.
Json edit_proposal(store::Connection& db, const Json& payload);  // gives a schedule that is not saved yet
Json confirm_proposal(store::Connection& db, const Json& payload);
Json dismiss_proposal(store::Connection& db, const Json& payload);

}  // namespace automation
