#pragma once

#include <filesystem>

#include "store/records.h"

// Boards as agents and the page see them. These functions read only picture files, so the workspace lock
// isn't needed.
namespace vision {

std::vector<std::string> board_color_summary(const Json& board);  // its most frequent colors, at most six

// For agents: adds the board's colors as `palette`, and to each card the paths of its picture.
Json decorate_board_for_view(Json board, const std::filesystem::path& profile);

// For the page: also adds `width` and `height` to pictures, so that their layout is known before they are
// loaded.
Json card_for_page(Json card, const std::filesystem::path& profile);
Json board_for_page(Json board, const std::filesystem::path& profile);

// For the list of all boards
Json summarize_boards(const std::vector<store::Record>& boards, const std::filesystem::path& profile);
Json list_agent_choices(const std::vector<store::Record>& agents);
Json list_project_choices(const std::vector<store::Record>& projects);

// Returns {board: {id, name}, card}, another one each day, or null. If boards are marked as `daily`, only
// their cards are used.
Json pick_card_of_the_day(const std::vector<store::Record>& boards, const std::filesystem::path& profile);

}  // namespace vision
