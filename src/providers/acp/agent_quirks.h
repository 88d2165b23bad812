#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/rights.h"

// Behavior of individual agent programs that ACP doesn't define: which mode keeps them to which permissions,
// and how they name a tool server's tool when they ask. All of this data comes from the program, not from its
// model.
namespace providers::acp {

struct Tool {
    std::string server;
    std::string name;
};

// Name of the OpenCode agent that Tavrel's settings define (program.cpp).
inline constexpr const char* opencode_agent = "tavrel";

struct Quirks {
    std::string_view name_part;             // part of the name that it reports
    std::array<std::string_view, 4> modes;  // for each of store::Rights; empty if its environment decides
    std::optional<Tool> (*tool)(const Json& call);  // tool of a tool server that the call uses
    bool acts_before_mode_is_set = false;           // may act without asking until the mode is set
};

// Returns the entry for the program with this response to `initialize`, null if it is unknown.
const Quirks* quirks_of(const Json& initialized);

// Returns the mode that keeps the session to its permissions: the one in the table, otherwise the first with
// a suitable name. Empty if there is none.
std::string choose_mode(const Quirks* quirks, const Json& session, store::Rights rights);

// Returns the tool server's tool that a call uses, nullopt if it uses none.
std::optional<Tool> tool_of(const Quirks* quirks, const Json& call);

}  // namespace providers::acp
