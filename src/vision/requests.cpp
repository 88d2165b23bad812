#include "vision/requests.h"

#include <algorithm>
#include <fmt/format.h>
#include <mutex>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "runs/notes.h"
#include "store/records.h"
#include "store/task_states.h"
#include "tools/agents/request_folder.h"
#include "tools/agents/request_log.h"
#include "vision/boards.h"
#include "vision/named_pictures.h"
#include "vision/pictures.h"
#include "vision/run_boards.h"
#include "vision/settings_rows.h"
#include "vision/web.h"

namespace vision {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr int most_boards = 3;
constexpr int most_cards = 40;
constexpr int most_lost_pictures = 10;   // in a row, since each takes time
constexpr std::size_t most_kept = 1000;  // requests of one run

std::function<void()> begin_next_round = [] {};

std::string row_of(std::string_view task) {
    return std::string{requests_rows}.append(task);
}

bool creates(const Json& request) {
    return base::is_text(request, "type", "create_board");
}

bool has_room(const Json& row) {
    return base::integer(row, "added") < most_cards;
}

void count(Json& row, const char* what) {
    row[what] = base::integer(row, what) + 1;
}

bool shows_picture(const Json& request) {
    return base::is_text(request, "type", "add_card") &&
           base::is_text(base::member(request, "card"), "kind", "image");
}

// Puts new boards first, since a card may be meant for one that was requested later.
Json new_row(const Json& task, std::vector<Json> requests, const NamedPictures& named) {
    std::erase_if(requests, is_found_photos);
    std::ranges::stable_partition(requests, creates);
    for (Json& request : requests)
        request["loads"] = shows_picture(request) && named.has(base::text(request["card"], "image_url"));
    const std::size_t kept = std::min(requests.size(), most_kept);
    Json row{{"id", row_of(base::text(task, "id"))},
             {"kind", "board-requests"},
             {"refused", requests.size() - kept},
             {"boards", Json::array()}};
    requests.resize(kept);
    row["requests"] = std::move(requests);
    return row;
}

// Moves the requests from the run's folder to the workspace. If their row exists already, the app was killed
// before it could delete the folder.
void take_down(store::Profile& profile, const Json& task) {
    static std::mutex once;
    const std::lock_guard held{once};
    const fs::path folder = agent_requests_folder(profile.folder, base::text(task, "id"));
    if (!fs::exists(folder)) return;
    std::vector<Json> requests = agent_tools::read_requests(folder, "type");
    if (!requests.empty() && !base::is_text(task, "status", "cancelled")) {
        const NamedPictures named{profile.workspace, task, requests};
        const auto db = profile.workspace.lock();
        if (!store::has_record(*db, Table::settings, row_of(base::text(task, "id"))))
            store::save_record(*db, Table::settings, new_row(task, std::move(requests), named));
    }
    base::remove_whole(folder);
}

std::optional<std::string> find_board(Connection& db, const Json& task, const Json& row,
                                      std::string_view named) {
    for (const Record& board : list_usable_boards(db, task))
        if (is_called(*board, named)) return std::string{base::text(*board, "id")};
    for (const std::string& made : base::texts(row, "boards")) {
        const Record board = store::load_record(db, Table::settings, made);
        if (board && is_called(*board, named)) return made;
    }
    return std::nullopt;
}

bool create_board(Connection& db, const Json& task, Json& row, const Json& request) {
    if (base::array(row, "boards").size() >= most_boards) return false;
    Json wish{{"name", base::member(request, "name")},
              {"style", base::member(request, "style")},
              {"agentIds", Json::array({base::member(task, "agentId")})}};
    // Without an agent, the project is linked, so that the next request there finds the board.
    if (base::text(task, "agentId").empty())
        wish["projectIds"] = Json::array({base::member(task, "projectId")});
    const bool is_new_name = !find_board(db, task, row, base::text(request, "name"));
    const Json board = save_board(db, wish);
    row["boards"].push_back(board["id"]);
    // Cards refer to the new board by id, since the user may rename it while pictures are downloaded.
    for (Json& waiting : row["requests"])
        if (is_new_name && is_called(board, base::text(waiting, "board"))) waiting["board"] = board["id"];
    return true;
}

// Removes the id, since an agent may only add cards, not replace them.
bool add_card(Connection& db, const std::string& board, Json& row, Json card) {
    if (!card.is_object() || !has_room(row)) return false;
    const bool waits = base::is_text(card, "kind", "image") && base::text(card, "image").empty();
    if (waits) card.update({{"kind", "link"}, {"url", base::text(card, "image_url")}});
    for (const char* const member : {"id", "board", "image_url"})
        card.erase(member);
    save_board_card(db, board, card, waits ? Json{{unloaded, true}} : Json::object());
    count(row, "added");
    return true;
}

// Returns false if the request isn't allowed. Changes `row`, which is stored in the same transaction.
bool carry_out(Connection& db, const Json& task, Json& row, const Json& request, Json card) {
    if (creates(request)) return create_board(db, task, row, request);
    const auto board = find_board(db, task, row, base::text(request, "board"));
    if (!board) return false;
    if (base::is_text(request, "type", "add_card")) return add_card(db, *board, row, std::move(card));
    if (!base::is_text(request, "type", "set_style")) return false;
    save_board(db, {{"id", *board}, {"style", base::member(request, "style")}});
    return true;
}

// Returns the card with its picture, which is downloaded without the workspace lock. One that only the agent
// has named is left out until the user loads it.
Json complete(store::Profile& profile, const Json& task, const Json& row, const Json& request,
              const std::stop_token& stop) {
    Json card = base::member(request, "card");
    if (!shows_picture(request)) return card;
    card.erase("image");
    if (!base::flag(request, "loads")) return card;
    if (!has_room(row) || !find_board(*profile.workspace.lock(), task, row, base::text(request, "board")))
        return card;
    const std::string picture = fetch_board_picture(profile.folder, base::text(card, "image_url"), stop);
    return build_image_card(profile.folder, picture, std::move(card));
}

// Handles the first request and removes it from the row.
void take_next(store::Profile& profile, const Json& task, Json& row, const std::stop_token& stop) {
    const Json request = row["requests"].front();
    Json next = row;
    next["requests"].erase(0);
    Json card;
    bool has_lost_picture = true;
    try {
        card = complete(profile, task, row, request, stop);
        has_lost_picture = false;
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "board_request"};
        Json done = next;
        done.erase("lostPictures");
        if (carry_out(*db, task, done, request, card)) {
            store::save_record(*db, Table::settings, done);
            savepoint.release();
            row = std::move(done);
            return;
        }
    } catch (const std::exception&) {
        if (stop.stop_requested()) return;  // retried at the next start
    }
    const auto db = profile.workspace.lock();
    release_orphan_pictures(*db, profile.folder, {std::string{base::text(card, "image")}});
    count(next, "refused");
    if (has_lost_picture) count(next, "lostPictures");
    store::save_record(*db, Table::settings, next);
    row = std::move(next);
}

void tell(Connection& db, const Json& task, const Json& row) {
    const std::int64_t refused =
        base::integer(row, "refused") + static_cast<std::int64_t>(base::array(row, "requests").size());
    if (refused == 0) return;
    runs::post_note(db, task,
                    fmt::format("Nástěnka vizí: přidáno {}, nepřidáno {} (obrázek se nedal stáhnout nebo byl "
                                "přes limit).",
                                base::integer(row, "added"), refused));
}

void carry_out_all(store::Profile& profile, Json row, const std::stop_token& stop) {
    const std::string id{base::text(row, "id").substr(requests_rows.size())};
    const Record task = store::load_needed(*profile.workspace.lock(), Table::tasks, id);
    while (task && !row["requests"].empty() && base::integer(row, "lostPictures") < most_lost_pictures) {
        if (stop.stop_requested()) return;
        take_next(profile, *task, row, stop);
    }
    // Deleted before the row: otherwise a crash in between would repeat the requests.
    base::remove_whole(agent_requests_folder(profile.folder, id));
    {
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "board_requests_done"};
        if (task) tell(*db, *task, row);
        store::delete_record(*db, Table::settings, base::text(row, "id"));
        savepoint.release();
    }
    profile.events("quarn:vision-changed", Json::object());
}

// Stores the requests of runs that ended together with the app.
void take_down_left(store::Profile& profile) {
    constexpr std::string_view beginning = "vision-";
    for (const fs::path& folder : base::entries_of(agent_tools::request_folders(profile.folder))) {
        const std::string name = folder.filename();
        if (!name.starts_with(beginning)) continue;
        const Record task =
            store::load_record(*profile.workspace.lock(), Table::tasks, name.substr(beginning.size()));
        if (task && std::ranges::count(store::ended_task_states, base::text(*task, "status")) > 0)
            take_down(profile, *task);
    }
}

}  // namespace

void take_board_requests(runs::Finished& run) {
    take_down(run.profile, run.task);
    begin_next_round();
}

Round carry_out_board_requests(store::Profile& profile) {
    return [&profile, is_start = true](const std::stop_token& stop) mutable {
        if (std::exchange(is_start, false)) take_down_left(profile);
        const std::vector<Record> waiting =
            store::find_records(*profile.workspace.lock(), Table::settings, {.id_prefix = requests_rows});
        for (const Record& row : waiting) {
            if (stop.stop_requested()) return;
            try {
                carry_out_all(profile, *row, stop);
            } catch (const std::exception&) {
                // The run's record can't be opened at the moment. Continue with the others.
            }
        }
    };
}

void set_next_round(std::function<void()> begin) {
    begin_next_round = std::move(begin);
}

}  // namespace vision
