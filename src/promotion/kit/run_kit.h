#pragma once

#include <optional>

#include "providers/agent_run.h"
#include "runs/preparation_steps.h"

namespace marketing {

// Whether the request's agent does marketing. For members of a team, its plan decides.
bool does_marketing(const runs::Preparation& preparation);

void add_kit(runs::Preparation& preparation);

// Called again before the run begins. Fails if another version of Tavrel has changed the kit since the
// request was prepared.
void check_kit(store::Connection& db, const Json& task);

std::optional<providers::ToolServer> offer_guides(const providers::AgentRun& agent);
std::string kit_note(const providers::AgentRun& agent);

}  // namespace marketing
