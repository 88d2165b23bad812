#pragma once

#include <map>
#include <string>

#include "providers/acp/manners.h"
#include "providers/agent_events.h"

// The tool calls of an agent. What it wants to do comes in pieces: the call, what is added to it, the
// question.
namespace providers::acp {

class Calls {
  public:
    // Gives the call with all that was said about it. Of changed files only the changed part is kept.
    const Json& add(const Json& told);

    // The steps that the person has not seen yet. A call whose input is still to come waits for it, unless
    // the agent has gone on to something else.
    std::vector<Json> steps(const Manner* manner, bool has_gone_on);

  private:
    struct Call {
        Json told;
        bool is_shown = false;
    };
    std::map<std::string, Call, std::less<>> open_;
};

// What came back, where this tells that the call has ended.
std::optional<Printed> outcome_of(const Json& told);

// How a call is shown among the steps of a run.
Json show_call(const Json& call, const std::optional<Tool>& tool);

// What differs, with a few lines around it.
struct Change {
    std::string before;
    std::string after;
};
Change changed_part(std::string_view before, std::string_view after);

}  // namespace providers::acp
