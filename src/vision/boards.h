#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// Vision boards: settings rows that only these functions write. Callers hold the workspace lock from reading
// a board until its last change.
namespace vision {

inline constexpr std::string_view board_id_prefix = "vision-board:";

// Accepts the whole id or the part after its prefix.
store::Record load_board(store::Connection& db, std::string_view id);
Json store_board(store::Connection& db, Json board);
std::vector<store::Record> read_board_rows(store::Connection& db);  // oldest first

// Creates a board, or changes the one with the given `id`. Returns the stored record.
Json save_board(store::Connection& db, const Json& request);
// Adds the card or replaces the one with the same `id`, and returns it. `app_members` are members that only
// the app may set; null removes one.
Json save_board_card(store::Connection& db, std::string_view board, const Json& card,
                     const Json& app_members = Json::object());
// Marks a link to a picture that an agent has named. The app downloads it only when the user asks for it.
inline constexpr const char* unloaded = "unloaded";

void move_card(store::Connection& db, std::string_view from, std::string_view to, std::string_view card);
void reorder_cards(store::Connection& db, std::string_view board, const std::vector<std::string>& cards);
// Stores the positions of moved cards on a board with free placement: {id, x, y, w, rot} for each.
void save_card_positions(store::Connection& db, std::string_view board, const Json& items);

// Return the names of the pictures on the deleted cards, for release_orphan_pictures().
std::vector<std::string> delete_card(store::Connection& db, std::string_view board, std::string_view card);
std::vector<std::string> delete_board(store::Connection& db, std::string_view board);

}  // namespace vision
