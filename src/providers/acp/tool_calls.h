#pragma once

#include <map>
#include <string>

#include "providers/acp/agent_quirks.h"
#include "providers/agent_events.h"

// Tool calls of an agent. Their details arrive in several messages: the call, updates to it, and the
// permission request.
namespace providers::acp {

class ToolCalls {
  public:
    // Merges a message into its call and returns the whole call. Of changed files, only the changed part is
    // kept.
    const Json& add(const Json& details);

    // Returns steps that the user has not seen yet. Holds a call back while its input is missing, unless the
    // agent has gone on to something else.
    std::vector<Json> steps(const Quirks* quirks, bool has_moved_on);

  private:
    struct Call {
        Json details;
        bool is_shown = false;
    };
    std::map<std::string, Call, std::less<>> open_;
};

// Returns the result of the call, nullopt if the message doesn't end it.
std::optional<ToolResult> read_tool_result(const Json& details);

// Returns the call as a step of the run.
Json tool_call_step(const Json& call, const std::optional<Tool>& tool);

// Changed part of a text, with a few lines around it.
struct Change {
    std::string before;
    std::string after;
};
Change changed_part(std::string_view before, std::string_view after);

}  // namespace providers::acp
