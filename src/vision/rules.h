#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/one_line.h"

// What may stand on a board. Nothing here reads or writes anything.
namespace vision {

inline std::string clean_board_text(std::string_view text, std::size_t most) {
    return base::typed_text(text, most, true);
}

std::string new_short_id();  // 12 hexadecimal digits

// The address in its normal form; an empty one stays empty.
std::string check_board_web_address(std::string_view address);

// Of a file in the boards' folder, and so safe as a part of a path.
bool is_stored_picture_name(std::string_view name);

// The card as it is stored: `given` laid over the card that it replaces, null for a new one. Fails with the
// sentence that says what is wrong.
Json check_card(const Json& given, const Json& existing = {});

// Where a card lies that was moved by hand: `x`, `y`, `w` and `rot`, those of them that `given` has.
void place_card(Json& card, const Json& given);
void forget_place(Json& card);

// Whether it may be the card of the day.
bool is_daily_pick_kind(const Json& card);

}  // namespace vision
