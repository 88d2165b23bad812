#pragma once

#include <optional>

#include "providers/agent_run.h"
#include "runs/preparation_steps.h"

namespace marketing {

// Whether the request's agent looks after marketing. A team's members do where its plan says so.
bool is_for(const runs::Preparation& preparation);

void add_kit(runs::Preparation& preparation);

// Once more before the run begins: fails when another version of Tavrel has brought another kit since.
void check_kit(store::Connection& db, const Json& task);

std::optional<providers::ToolServer> offer_guides(const providers::AgentRun& agent);
std::string tell_kit(const providers::AgentRun& agent);

}  // namespace marketing
