#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/rights.h"

// What is known of single agent programs that the protocol leaves open: how each keeps to a right, and how it
// names a tool server's tool when it asks. Whatever is said there comes from the program and not from its
// model.
namespace providers::acp {

struct Tool {
    std::string server;
    std::string name;
};

// Of OpenCode, made by our settings (program.cpp).
inline constexpr const char* opencode_agent = "tavrel";

struct Manner {
    std::string_view sign;                          // in the name by which it introduces itself
    std::array<std::string_view, 4> modes;          // for each of its rights; empty: its environment says it
    std::optional<Tool> (*tool)(const Json& call);  // that it asks for
    bool decides_at_first = false;                  // until it is in the right mode
};

// By the answer to `initialize`; null for a program that is not known.
const Manner* manner_of(const Json& initialized);

// The mode that keeps the session to its rights: by the table, else the first whose name says it. Empty:
// none.
std::string choose_mode(const Manner* manner, const Json& session, store::Rights rights);

// The tool server's tool that a call uses, if it is one.
std::optional<Tool> tool_of(const Manner* manner, const Json& call);

}  // namespace providers::acp
