#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// What a person has reviewed and given to an agent for its runs with one account. A binding holds the
// reviewed text itself: what changes on the disk afterwards reaches no run.
namespace environments {

inline constexpr std::string_view binding_prefix = "environment-binding:";

struct Place {
    std::string agent;
    std::string project;  // empty: all of them
};

// The account, of one of the programs whose set-up is known.
Json official_account(store::Connection& db, std::string_view id);

// The agent's bindings of one kind that count for a run, oldest first.
std::vector<store::Record> bindings_for(store::Connection& db, const Json& account, const Place& place,
                                        std::string_view mode);

// The id under which this is given there already, else a new one. Without a mode, whatever it was given as.
std::string binding_id(store::Connection& db, std::string_view account, const Json& path, const Place& place,
                       std::string_view mode = {});

// The account's bindings that are switched on, without the one of that id. What a deleted agent had takes no
// room: nobody could take it away any more.
std::vector<store::Record> other_active(store::Connection& db, std::string_view account,
                                        std::string_view left_out);

// Gives an item as preview_item() shows it now to an agent, if it is still what the person saw.
Json bind_instructions(store::Connection& db, const Json& account, const Json& item, std::string_view digest,
                       const Place& place);

void disable_binding(store::Connection& db, std::string_view account, std::string_view id);

// The texts that go along with a run, and what its record says about them.
struct Instructions {
    std::string text;
    Json list = Json::array();
};
Instructions load_instructions(store::Connection& db, const Json& account, const Place& place);

}  // namespace environments
