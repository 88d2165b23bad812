#pragma once

#include <filesystem>
#include <optional>

#include "providers/agent_run.h"

// Tool server tavrel_skills. It serves either the library or the references of a run's reviewed packages.
namespace skills {

void serve_library();
void serve_references(const std::filesystem::path& folder);

std::optional<providers::ToolServer> offer_skills(const providers::AgentRun& agent);

// Whether the tool server of this run serves the library.
bool has_library(const providers::AgentRun& agent);

}  // namespace skills
