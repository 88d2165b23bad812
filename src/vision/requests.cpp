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
#include "vision/allowed_picture_urls.h"
#include "vision/boards.h"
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

constexpr int max_boards = 3;
constexpr int max_cards = 40;
constexpr int max_failed_pictures = 10;     // in a row, since each takes time
constexpr std::size_t max_requests = 1000;  // per run

std::function<void()> trigger_next_round = [] {};

std::string requests_id(std::string_view task) {
    return std::string{requests_id_prefix}.append(task);
}

bool creates_board(const Json& request) {
    return base::text_equals(request, "type", "create_board");
}

bool may_add_card(const Json& row) {
    return base::integer(row, "added") < max_cards;
}

void increment(Json& row, const char* member) {
    row[member] = base::integer(row, member) + 1;
}

bool adds_picture(const Json& request) {
    return base::text_equals(request, "type", "add_card") &&
           base::text_equals(base::member(request, "card"), "kind", "image");
}

// Puts new boards first, since a card may be meant for one that was requested later.
Json build_requests_row(const Json& task, std::vector<Json> requests,
                        const AllowedPictureUrls& allowed_urls) {
    std::erase_if(requests, is_found_photos);
    std::ranges::stable_partition(requests, creates_board);
    for (Json& request : requests)
        request["loads"] =
            adds_picture(request) && allowed_urls.contains(base::text(request["card"], "image_url"));
    const std::size_t request_count = std::min(requests.size(), max_requests);
    Json row{{"id", requests_id(base::text(task, "id"))},
             {"kind", "board-requests"},
             {"refused", requests.size() - request_count},
             {"boards", Json::array()}};
    requests.resize(request_count);
    row["requests"] = std::move(requests);
    return row;
}

// Moves the requests from the run's folder to the workspace. If their row exists already, the app was killed
// before it could delete the folder.
void store_run_requests(store::Profile& profile, const Json& task) {
    static std::mutex store_mutex;
    const std::lock_guard lock{store_mutex};
    const fs::path folder = agent_requests_folder(profile.folder, base::text(task, "id"));
    if (!fs::exists(folder)) return;
    std::vector<Json> requests = agent_tools::read_requests(folder, "type");
    if (!requests.empty() && !base::text_equals(task, "status", "cancelled")) {
        const AllowedPictureUrls allowed_urls{profile.workspace, task, requests};
        const auto db = profile.workspace.lock();
        if (!store::has_record(*db, Table::settings, requests_id(base::text(task, "id"))))
            store::save_record(*db, Table::settings,
                               build_requests_row(task, std::move(requests), allowed_urls));
    }
    base::remove_recursively(folder);
}

std::optional<std::string> find_board(Connection& db, const Json& task, const Json& row,
                                      std::string_view named) {
    for (const Record& board : list_usable_boards(db, task))
        if (matches_name_or_id(*board, named)) return std::string{base::text(*board, "id")};
    for (const std::string& made : base::texts(row, "boards")) {
        const Record board = store::load_record(db, Table::settings, made);
        if (board && matches_name_or_id(*board, named)) return made;
    }
    return std::nullopt;
}

bool create_board(Connection& db, const Json& task, Json& row, const Json& request) {
    if (base::array(row, "boards").size() >= max_boards) return false;
    Json new_board{{"name", base::member(request, "name")},
                   {"style", base::member(request, "style")},
                   {"agentIds", Json::array({base::member(task, "agentId")})}};
    // Without an agent, the project is linked, so that the next request there finds the board.
    if (base::text(task, "agentId").empty())
        new_board["projectIds"] = Json::array({base::member(task, "projectId")});
    const bool is_new_name = !find_board(db, task, row, base::text(request, "name"));
    const Json board = save_board(db, new_board);
    row["boards"].push_back(board["id"]);
    // Cards refer to the new board by id, since the user may rename it while pictures are downloaded.
    for (Json& waiting : row["requests"])
        if (is_new_name && matches_name_or_id(board, base::text(waiting, "board")))
            waiting["board"] = board["id"];
    return true;
}

// Removes the id, since an agent may only add cards, not replace them.
bool add_card(Connection& db, const std::string& board, Json& row, Json card) {
    if (!card.is_object() || !may_add_card(row)) return false;
    const bool is_unloaded = base::text_equals(card, "kind", "image") && base::text(card, "image").empty();
    if (is_unloaded) card.update({{"kind", "link"}, {"url", base::text(card, "image_url")}});
    for (const char* const member : {"id", "board", "image_url"})
        card.erase(member);
    save_board_card(db, board, card, is_unloaded ? Json{{unloaded, true}} : Json::object());
    increment(row, "added");
    return true;
}

// Returns false if the request isn't allowed. Changes `row`, which is stored in the same transaction.
bool execute_request(Connection& db, const Json& task, Json& row, const Json& request, Json card) {
    if (creates_board(request)) return create_board(db, task, row, request);
    const auto board = find_board(db, task, row, base::text(request, "board"));
    if (!board) return false;
    if (base::text_equals(request, "type", "add_card")) return add_card(db, *board, row, std::move(card));
    if (!base::text_equals(request, "type", "set_style")) return false;
    save_board(db, {{"id", *board}, {"style", base::member(request, "style")}});
    return true;
}

// Returns the card with its picture, which is downloaded without the workspace lock. One that only the agent
// has named is left out until the user loads it.
Json add_downloaded_picture(store::Profile& profile, const Json& task, const Json& row, const Json& request,
                            const std::stop_token& stop) {
    Json card = base::member(request, "card");
    if (!adds_picture(request)) return card;
    card.erase("image");
    if (!base::flag(request, "loads")) return card;
    if (!may_add_card(row) || !find_board(*profile.workspace.lock(), task, row, base::text(request, "board")))
        return card;
    const std::string picture = fetch_board_picture(profile.folder, base::text(card, "image_url"), stop);
    return build_image_card(profile.folder, picture, std::move(card));
}

// Handles the first request and removes it from the row.
void execute_next_request(store::Profile& profile, const Json& task, Json& row, const std::stop_token& stop) {
    const Json request = row["requests"].front();
    Json next = row;
    next["requests"].erase(0);
    Json card;
    bool has_picture_failed = true;
    try {
        card = add_downloaded_picture(profile, task, row, request, stop);
        has_picture_failed = false;
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "board_request"};
        Json done = next;
        done.erase("lostPictures");
        if (execute_request(*db, task, done, request, card)) {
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
    increment(next, "refused");
    if (has_picture_failed) increment(next, "lostPictures");
    store::save_record(*db, Table::settings, next);
    row = std::move(next);
}

void post_summary_note(Connection& db, const Json& task, const Json& row) {
    const std::int64_t rejected =
        base::integer(row, "refused") + static_cast<std::int64_t>(base::array(row, "requests").size());
    if (rejected == 0) return;
    runs::post_note(db, task,
                    fmt::format("Nástěnka vizí: přidáno {}, nepřidáno {} (obrázek se nedal stáhnout nebo byl "
                                "přes limit).",
                                base::integer(row, "added"), rejected));
}

void execute_all_requests(store::Profile& profile, Json row, const std::stop_token& stop) {
    const std::string id{base::text(row, "id").substr(requests_id_prefix.size())};
    const Record task = store::load_record_strict(*profile.workspace.lock(), Table::tasks, id);
    while (task && !row["requests"].empty() && base::integer(row, "lostPictures") < max_failed_pictures) {
        if (stop.stop_requested()) return;
        execute_next_request(profile, *task, row, stop);
    }
    // Deleted before the row: otherwise a crash in between would repeat the requests.
    base::remove_recursively(agent_requests_folder(profile.folder, id));
    {
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "board_requests_done"};
        if (task) post_summary_note(*db, *task, row);
        store::delete_record(*db, Table::settings, base::text(row, "id"));
        savepoint.release();
    }
    profile.events("quarn:vision-changed", Json::object());
}

// Stores the requests of runs that ended together with the app.
void store_leftover_requests(store::Profile& profile) {
    constexpr std::string_view prefix = "vision-";
    for (const fs::path& folder : base::entries_of(agent_tools::request_folders(profile.folder))) {
        const std::string name = folder.filename();
        if (!name.starts_with(prefix)) continue;
        const Record task =
            store::load_record(*profile.workspace.lock(), Table::tasks, name.substr(prefix.size()));
        if (task && std::ranges::count(store::ended_task_states, base::text(*task, "status")) > 0)
            store_run_requests(profile, *task);
    }
}

}  // namespace

void store_board_requests(runs::FinishedRun& run) {
    store_run_requests(run.profile, run.task);
    trigger_next_round();
}

Round board_request_worker(store::Profile& profile) {
    return [&profile, is_start = true](const std::stop_token& stop) mutable {
        if (std::exchange(is_start, false)) store_leftover_requests(profile);
        const std::vector<Record> waiting = store::find_records(*profile.workspace.lock(), Table::settings,
                                                                {.id_prefix = requests_id_prefix});
        for (const Record& row : waiting) {
            if (stop.stop_requested()) return;
            try {
                execute_all_requests(profile, *row, stop);
            } catch (const std::exception&) {
                // The run's record can't be opened at the moment. Continue with the others.
            }
        }
    };
}

void set_round_trigger(std::function<void()> trigger) {
    trigger_next_round = std::move(trigger);
}

}  // namespace vision
