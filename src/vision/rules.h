#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/sanitize.h"

// Rules for the contents of boards. These functions access neither files nor the workspace.
namespace vision {

inline std::string clean_board_text(std::string_view text, std::size_t max_characters) {
    return base::sanitize_input(text, max_characters, true);
}

std::string new_short_id();  // 12 hexadecimal digits

// Returns the address in its normal form, empty if it is empty. Fails if it isn't a web address.
std::string check_board_web_address(std::string_view address);

// Whether it is a valid name for a file in the boards' folder, and so safe as part of a path.
bool is_stored_picture_name(std::string_view name);

// Returns the card as it is to be stored: `changes` merged into `existing`, which is null for a new card.
// Fails with a message if it is invalid.
Json check_card(const Json& changes, const Json& existing = {});

// Sets the position of a card that was moved by hand, from the members that `changes` has: `x`, `y`, `w`,
// `rot` and `boardWidth`.
void set_card_position(Json& card, const Json& changes);
void clear_card_position(Json& card);

// Whether the card can be the card of the day.
bool is_daily_pick_kind(const Json& card);

}  // namespace vision
