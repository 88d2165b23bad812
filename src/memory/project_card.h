#pragma once

#include "store/connection.h"

// The project card: four short texts about a project, for the user and every agent. Agents propose changes,
// which the user accepts or dismisses.
namespace memory {

Json load_project_card(store::Connection& db, std::string_view project);

// Returns {card, proposals}.
Json project_card_with_proposals(store::Connection& db, std::string_view project);

// Replaces the texts that `sections` contains and returns the card. Fails if one has more than 4000
// characters.
Json save_project_card(store::Connection& db, std::string_view project, const Json& sections);

// Applies a proposal to the card and deletes it. `text` is the version edited by the user, null if unchanged.
Json accept_card_proposal(store::Connection& db, std::string_view id, const Json& text);
void dismiss_card_proposal(store::Connection& db, std::string_view id);

}  // namespace memory
