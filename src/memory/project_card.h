#pragma once

#include "store/connection.h"

// What stands about a project in four short texts, for the person and for every agent. Agents propose
// changes; the person takes them or drops them.
namespace memory {

Json load_project_card(store::Connection& db, std::string_view project);

// {card, proposals}
Json project_card_with_proposals(store::Connection& db, std::string_view project);

// Sets those of the four that `sections` names.
Json save_project_card(store::Connection& db, std::string_view project, const Json& sections);

// With `text`, as the person has changed it.
Json accept_card_proposal(store::Connection& db, std::string_view id, const Json& text);
void dismiss_card_proposal(store::Connection& db, std::string_view id);

}  // namespace memory
