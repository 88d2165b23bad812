#include "vision/views.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "base/guarded.h"
#include "base/members.h"
#include "base/parallel.h"
#include "base/time.h"
#include "pictures/convert.h"
#include "vision/pictures.h"
#include "vision/rules.h"

namespace vision {

namespace {

namespace fs = std::filesystem;
using store::Record;

// Cache of picture sizes. Pictures never change, so entries stay valid.
class PictureSizeCache {
  public:
    std::optional<pictures::Size> size_of(const fs::path& picture) {
        const std::string name = picture.filename();
        {
            const std::lock_guard lock{mutex_};
            if (const auto known = sizes_.find(name); known != sizes_.end()) return known->second;
        }
        std::optional<pictures::Size> size = read(picture);
        const std::lock_guard lock{mutex_};
        if (size) sizes_.emplace(name, *size);
        return size;
    }

  private:
    // Reads the smallest copy available, since all have the same proportions.
    static std::optional<pictures::Size> read(const fs::path& picture) {
        const std::string name = picture.filename();
        for (const std::string& file : {small_picture_name(name), picture_thumbnail_name(name), name}) {
            if (const auto size = pictures::picture_size(picture.parent_path() / file)) return size;
        }
        return std::nullopt;
    }

    std::mutex mutex_;
    std::unordered_map<std::string, pictures::Size> sizes_ GUARDED_BY(mutex_);
};

Json choices(const std::vector<Record>& records, std::initializer_list<const char*> names) {
    Json list = Json::array();
    for (const Record& record : records)
        list.push_back(base::members(*record, names));
    return list;
}

Json covers_of(const Json& cards, const fs::path& profile) {
    Json covers = Json::array();
    for (const Json& card : cards) {
        if (covers.size() == 3) break;
        if (base::text_equals(card, "kind", "image"))
            covers.push_back(base::member(card_with_picture_paths(card, profile), "thumb"));
    }
    return covers;
}

Json summarize(const Json& board, const fs::path& profile) {
    const Json& cards = base::array(board, "cards");
    const auto is = [](const char* kind) {
        return [kind](const Json& card) { return base::text_equals(card, "kind", kind); };
    };
    const auto colors = std::ranges::find_if(cards, is("colors"));
    Json summary =
        base::members(board, {"id", "name", "projectIds", "agentIds", "daily", "template", "updatedAt"});
    summary["count"] = cards.size();
    summary["goals"] = std::ranges::count_if(cards, is("goal"));
    summary["covers"] = covers_of(cards, profile);
    summary["colors"] = colors == cards.end() ? Json::array() : base::member(*colors, "colors");
    return summary;
}

}  // namespace

std::vector<std::string> board_color_summary(const Json& board) {
    constexpr std::size_t max_colors = 6;
    std::unordered_map<std::string, int> counts;
    std::vector<std::string> colors;  // in order of appearance
    for (const Json& card : base::array(board, "cards")) {
        for (const char* const member : {"palette", "colors"}) {
            for (std::string& color : base::texts(card, member))
                if (++counts[color] == 1) colors.push_back(std::move(color));
        }
    }
    std::ranges::stable_sort(colors, std::greater{},
                             [&](const std::string& color) { return counts.at(color); });
    if (colors.size() > max_colors) colors.resize(max_colors);
    return colors;
}

Json decorate_board_for_view(Json board, const fs::path& profile) {
    board["palette"] = board_color_summary(board);
    if (!board["cards"].is_array()) board["cards"] = Json::array();
    for (Json& card : board["cards"])
        card = card_with_picture_paths(std::move(card), profile);
    return board;
}

Json card_for_page(Json card, const fs::path& profile) {
    static PictureSizeCache sizes;
    Json shown = card_with_picture_paths(std::move(card), profile);
    if (const auto picture = base::optional_text(shown, "src")) {
        if (const auto size = sizes.size_of(*picture)) {
            shown["width"] = size->width;
            shown["height"] = size->height;
        }
    }
    return shown;
}

Json board_for_page(Json board, const fs::path& profile) {
    Json shown = decorate_board_for_view(std::move(board), profile);
    Json& cards = shown["cards"];
    base::in_parallel(cards.size(), [&](std::size_t i) { cards[i] = card_for_page(cards[i], profile); });
    return shown;
}

Json summarize_boards(const std::vector<Record>& boards, const fs::path& profile) {
    Json summaries = Json::array();
    for (const Record& board : boards)
        summaries.push_back(summarize(*board, profile));
    return summaries;
}

Json list_agent_choices(const std::vector<Record>& agents) {
    return choices(agents, {"id", "name", "avatar"});
}

Json list_project_choices(const std::vector<Record>& projects) {
    return choices(projects, {"id", "name"});
}

Json pick_card_of_the_day(const std::vector<Record>& boards, const fs::path& profile) {
    constexpr std::int64_t day = 86'400;
    const auto is_chosen = [](const Record& board) { return base::flag(*board, "daily"); };
    const bool uses_all_boards = std::ranges::none_of(boards, is_chosen);
    std::vector<std::pair<const Json*, const Json*>> candidates;
    for (const Record& board : boards) {
        if (!uses_all_boards && !is_chosen(board)) continue;
        for (const Json& card : base::array(*board, "cards"))
            if (is_daily_pick_kind(card)) candidates.emplace_back(board.get(), &card);
    }
    if (candidates.empty()) return nullptr;
    const auto& [board, card] =
        candidates[static_cast<std::size_t>(base::now_seconds() / day) % candidates.size()];
    return {{"board", base::members(*board, {"id", "name"})}, {"card", card_for_page(*card, profile)}};
}

}  // namespace vision
