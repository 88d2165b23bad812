#pragma once

#include "providers/agent_run.h"

namespace skills {

// Returns the skills that the agent has learned with the user's approval, as a paragraph of its instructions.
std::string learned_skills_note(const providers::AgentRun& agent);

}  // namespace skills
