#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Content that the user has reviewed and assigned to an agent for its runs with one account. A binding
// contains the reviewed text itself, so later changes on the disk have no effect on runs.
namespace environments {

inline constexpr std::string_view binding_prefix = "environment-binding:";

struct BindingTarget {
    std::string agent;
    std::string project;  // empty: all projects
};

// Returns the account. Fails unless is_supported() is true for it.
Json official_account(store::Connection& db, std::string_view id);

// Returns the agent's active bindings with this mode for a run, oldest first.
std::vector<store::Record> bindings_for(store::Connection& db, const Json& account,
                                        const BindingTarget& target, std::string_view mode);

// Returns the id of the existing binding for this path and place, otherwise a new id. An empty `mode` matches
// all modes.
std::string binding_id(store::Connection& db, std::string_view account, const Json& path,
                       const BindingTarget& target, std::string_view mode = {});

// Returns the account's enabled bindings that count towards its limits: all except the one with the id
// `omitted_id` and those of deleted agents, which nobody could disable.
std::vector<store::Record> other_active_bindings(store::Connection& db, std::string_view account,
                                                 std::string_view omitted_id);

// Assigns an item from preview_item() to an agent. Fails if it has changed since the user saw it.
Json bind_instructions(store::Connection& db, const Json& account, const Json& item, std::string_view digest,
                       const BindingTarget& target);

void disable_binding(store::Connection& db, std::string_view account, std::string_view id);

// Reviewed texts for a run, and the entries about them in its record.
struct Instructions {
    std::string text;
    Json list = Json::array();
};
Instructions load_instructions(store::Connection& db, const Json& account, const BindingTarget& target);

}  // namespace environments
