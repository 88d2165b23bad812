#include "vision/boards.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "vision/rules.h"

namespace vision {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_boards = 100;
constexpr std::size_t max_cards = 400;

std::int64_t creation_time(const Record& board) {
    const Json& time = base::member(*board, "createdAt");
    return time.is_number_integer() ? std::max<std::int64_t>(0, time.get<std::int64_t>()) : 0;
}

Json& cards_of(Json& board) {
    Json& cards = board["cards"];
    if (!cards.is_array()) throw Failure{"Damaged board"};
    return cards;
}

auto has_id(std::string_view id) {
    return [id](const Json& card) { return base::text_equals(card, "id", id); };
}

// Returns the `image` members of the selected cards, including empty ones.
std::vector<std::string> pictures_of(const Json& cards, const auto& is_selected) {
    std::vector<std::string> names;
    for (const Json& card : cards) {
        const auto name = base::optional_text(card, "image");
        if (name && is_selected(card)) names.push_back(*name);
    }
    return names;
}

Json new_board(Connection& db, const Json& request) {
    constexpr std::size_t max_initial_cards = 60;
    if (store::find_ids(db, Table::settings, {.id_prefix = board_id_prefix}).size() >= max_boards)
        throw Failure{"You have the most boards Tavrel keeps; remove one first"};
    Json cards = Json::array();
    for (const Json& card : base::array(request, "cards")) {
        if (cards.size() == max_initial_cards) break;
        cards.push_back(check_card(card));
    }
    return {{"id", std::string{board_id_prefix} + new_short_id()},
            {"createdAt", base::now_seconds()},
            {"cards", std::move(cards)},
            {"view", "grid"},
            {"style", ""},
            {"projectIds", Json::array()},
            {"agentIds", Json::array()}};
}

void apply_name(Json& board, const Json& request) {
    if (!request.contains("name") && !base::member(board, "name").is_null()) return;
    std::string name = clean_board_text(base::text(request, "name"), 80);
    if (base::trim(name).empty()) throw Failure{"Give the board a name"};
    board["name"] = std::move(name);
}

// Also stores the number of cards, which tells later whether the description is still up to date.
void apply_style(Json& board, const Json& request) {
    if (!request.contains("style")) return;
    board["style"] = clean_board_text(base::text(request, "style"), 1200);
    board["styleCards"] = base::array(board, "cards").size();
}

// Keeps only the ids of existing records.
void apply_links(Connection& db, Json& board, const Json& request, const char* member, Table table) {
    constexpr std::size_t max_links = 50;
    if (!base::member(request, member).is_array()) return;
    std::vector<std::string> ids = base::texts(request, member);
    if (ids.size() > max_links) ids.resize(max_links);
    std::erase_if(ids, [&](const std::string& id) { return !store::has_record(db, table, id); });
    board[member] = std::move(ids);
}

}  // namespace

Record load_board(Connection& db, std::string_view id) {
    const std::string row =
        id.starts_with(board_id_prefix) ? std::string{id} : std::string{board_id_prefix}.append(id);
    Record board = store::load_record_strict(db, Table::settings, row);
    if (!board) throw Failure{"This board no longer exists"};
    return board;
}

Json store_board(Connection& db, Json board) {
    board["kind"] = "vision-board";
    board["updatedAt"] = base::now_seconds();
    store::save_record(db, Table::settings, board);
    return board;
}

std::vector<Record> read_board_rows(Connection& db) {
    std::vector<Record> boards = store::find_records(db, Table::settings, {.id_prefix = board_id_prefix});
    std::ranges::stable_sort(boards, {}, creation_time);
    return boards;
}

Json save_board(Connection& db, const Json& request) {
    const std::string_view id = base::text(request, "id");
    Json board = id.empty() ? new_board(db, request) : *load_board(db, id);
    apply_name(board, request);
    apply_style(board, request);
    if (const auto view = base::optional_text(request, "view"))
        board["view"] = *view == "collage" ? "collage" : "grid";
    if (const Json& daily = base::member(request, "daily"); daily.is_boolean()) board["daily"] = daily;
    if (const auto name = base::optional_text(request, "template"))
        board["template"] = clean_board_text(*name, 40);
    apply_links(db, board, request, "projectIds", Table::projects);
    apply_links(db, board, request, "agentIds", Table::agents);
    return store_board(db, std::move(board));
}

Json save_board_card(Connection& db, std::string_view id, const Json& given, const Json& app_members) {
    Json board = *load_board(db, id);
    Json& cards = cards_of(board);
    const std::string_view card_id = base::text(given, "id");
    const auto existing = card_id.empty() ? cards.end() : std::ranges::find_if(cards, has_id(card_id));
    if (existing == cards.end() && cards.size() >= max_cards)
        throw Failure{"This board is full; start another one"};
    Json card = check_card(given, existing == cards.end() ? Json() : *existing);
    card.merge_patch(app_members);
    if (existing == cards.end())
        cards.push_back(card);
    else
        *existing = card;
    store_board(db, std::move(board));
    return card;
}

void move_card(Connection& db, std::string_view from, std::string_view to, std::string_view id) {
    Json source = *load_board(db, from);
    Json target = *load_board(db, to);
    const bool is_same_board = source["id"] == target["id"];
    Json& cards = cards_of(source);
    const auto found = std::ranges::find_if(cards, has_id(id));
    if (found == cards.end()) throw Failure{"Unknown card"};
    Json& others = is_same_board ? cards : cards_of(target);
    if (!is_same_board && others.size() >= max_cards) throw Failure{"That board is full"};
    Json card = std::move(*found);
    cards.erase(found);
    clear_card_position(card);
    others.push_back(std::move(card));

    store::Savepoint savepoint{db, "move_card"};
    store_board(db, std::move(source));
    if (!is_same_board) store_board(db, std::move(target));
    savepoint.release();
}

void reorder_cards(Connection& db, std::string_view id, const std::vector<std::string>& order) {
    Json board = *load_board(db, id);
    std::map<std::string_view, std::size_t> ranks;
    for (std::size_t i = 0; i < order.size(); ++i)
        ranks.emplace(order[i], i);
    const auto rank = [&](const Json& card) {
        const auto found = ranks.find(base::text(card, "id"));
        return found == ranks.end() ? order.size() : found->second;
    };
    auto cards = base::array(board, "cards").get<std::vector<Json>>();
    std::ranges::stable_sort(cards, {}, rank);
    board["cards"] = std::move(cards);
    store_board(db, std::move(board));
}

void save_card_positions(Connection& db, std::string_view id, const Json& items) {
    Json board = *load_board(db, id);
    std::map<std::string_view, Json*> cards;
    if (Json& all = board["cards"]; all.is_array()) {
        for (Json& card : all)
            if (const Json& card_id = base::member(card, "id"); card_id.is_string())
                cards.emplace(card_id.get_ref<const std::string&>(), &card);
    }
    for (const Json& item : items) {
        const auto card = cards.find(base::text(item, "id"));
        if (card != cards.end()) set_card_position(*card->second, item);
    }
    store_board(db, std::move(board));
}

std::vector<std::string> delete_card(Connection& db, std::string_view id, std::string_view card) {
    Json board = *load_board(db, id);
    auto& cards = cards_of(board).get_ref<Json::array_t&>();
    std::vector<std::string> pictures = pictures_of(cards, has_id(card));
    std::erase_if(cards, has_id(card));
    store_board(db, std::move(board));
    return pictures;
}

std::vector<std::string> delete_board(Connection& db, std::string_view id) {
    const Record board = load_board(db, id);
    store::force_delete_record(db, Table::settings, base::text(*board, "id"));
    return pictures_of(base::array(*board, "cards"), [](const Json&) { return true; });
}

}  // namespace vision
