#pragma once

#include <filesystem>

#include "store/records.h"

// What others than the workspace itself get of boards. Only the pictures' files are looked at, so nobody has
// to hold the lock.
namespace vision {

std::vector<std::string> board_colour_summary(const Json& board);  // its up to six most frequent colours

// As agents read it: with its colours as `palette`, and each card with the paths of its picture.
Json decorate_board_for_view(Json board, const std::filesystem::path& profile);

// As the page shows it: pictures have a `width` and `height`, too, so that their places are known before they
// are loaded.
Json card_on_page(Json card, const std::filesystem::path& profile);
Json board_on_page(Json board, const std::filesystem::path& profile);

// For the list of all boards
Json summarize_boards(const std::vector<store::Record>& boards, const std::filesystem::path& profile);
Json list_agent_choices(const std::vector<store::Record>& agents);
Json list_project_choices(const std::vector<store::Record>& projects);

// {board: {id, name}, card}, another one each day, or null. Boards that were chosen for it come alone.
Json pick_card_of_the_day(const std::vector<store::Record>& boards, const std::filesystem::path& profile);

}  // namespace vision
