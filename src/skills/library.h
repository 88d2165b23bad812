#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "providers/agent_run.h"

// The work procedures that come with the app. An agent reads one when its task needs it.
namespace skills {

struct BuiltIn {
    std::string_view name;
    std::string_view text;  // the whole SKILL.md
    std::string_view description() const;
};
std::span<const BuiltIn> library();
const BuiltIn* find_built_in(std::string_view name);

// The names that an agent or a request has chosen, each once, in the library's order.
std::vector<std::string> chosen_built_ins(const Json& chooser);

// The list of what the agent may read, where it has the tool for it.
std::string tell_built_ins(const providers::AgentRun& agent);

}  // namespace skills
