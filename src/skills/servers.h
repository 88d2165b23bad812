#pragma once

#include <filesystem>
#include <optional>

#include "providers/agent_run.h"

// The tool server tavrel_skills. It serves the library, or the references of a run's reviewed packages.
namespace skills {

void serve_library();
void serve_references(const std::filesystem::path& workspace);

std::optional<providers::ToolServer> offer_skills(const providers::AgentRun& agent);

// Whether the server of this run is the one with the library.
bool has_library(const providers::AgentRun& agent);

}  // namespace skills
