#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "providers/agent_run.h"

// Work procedures that are built into the app. An agent reads one when a task needs it.
namespace skills {

struct BuiltInSkill {
    std::string_view name;
    std::string_view text;  // the complete SKILL.md
    std::string_view description() const;
};
std::span<const BuiltInSkill> library();
const BuiltInSkill* find_built_in_skill(std::string_view name);

// Returns the names that an agent or a request has selected, in the library's order and without duplicates.
std::vector<std::string> selected_built_ins(const Json& record);

// Returns the list of skills that the agent may read. Empty if the run doesn't have the tool for it.
std::string built_in_skills_note(const providers::AgentRun& agent);

}  // namespace skills
