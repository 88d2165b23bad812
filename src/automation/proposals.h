#pragma once

#include "agents/requests.h"
#include "providers/agent_run.h"

// Schedules that agents suggest. An agent can't create a schedule itself: its suggestion is a settings row
// until the user answers the card in the chat.
namespace automation {

// Stores the suggestions that the agent made with propose_schedule (agents/requests.h).
void save_schedule_proposals(agents::EndedRun& run, const std::vector<Json>& requests);
std::string schedule_proposals_note(const providers::AgentRun& agent);

// The user's answer to a suggestion. Each fails with a message if the suggestion is gone or was already
// answered.
Json edit_proposal(store::Connection& db, const Json& payload);  // returns a schedule that is not saved yet
Json confirm_proposal(store::Connection& db, const Json& payload);
Json dismiss_proposal(store::Connection& db, const Json& payload);

}  // namespace automation
