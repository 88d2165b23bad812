#include "store/trimming.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/failure.h"
#include "base/time.h"
#include "store/chats/search.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace store {

namespace {

constexpr std::int64_t month = 2'592'000;
constexpr auto max_step_time = std::chrono::milliseconds{4};
constexpr const char* progress_row = "runs-trimmed";
constexpr std::string_view request_members[] = {task::messages, task::earlier_messages, "projectContext"};

bool is_filled(const Json& value) {
    const bool can_be_empty = value.is_string() || value.is_array();
    return !value.is_null() && !(can_be_empty && value == (value.is_string() ? Json("") : Json::array()));
}

// Progress in a table. The next pass continues after `finished_row`, the last row before the first run that
// can't be trimmed yet.
struct Progress {
    std::int64_t finished_row = 0;
    std::int64_t row = 0;  // last row examined
    bool may_advance = true;
    bool is_done = false;
};

void trim(Connection& db, Table table, const QuickRecord& record, std::int64_t now) {
    Json rest = record.without(request_members);
    rest["requestTrimmedAt"] = now;
    save_record(db, table, rest);
}

void trim_if_old(Connection& db, Table table, const std::string& sealed, std::int64_t now,
                 Progress& progress) {
    std::optional<QuickRecord> opened;
    try {
        opened.emplace(sealed);
    } catch (const Failure&) {
        return;  // unreadable; continue with the next one
    }
    const QuickRecord& record = *opened;
    const double begun = record.seconds("createdAt");
    const double ended = record.seconds("finishedAt");
    const auto age = static_cast<double>(now) - (ended > 0 ? ended : begun);
    const bool has_ended = std::ranges::count(ended_task_states, record.text("status")) > 0;
    if (has_ended && begun + ended > 0 && age >= month) {
        const bool is_untrimmed = std::ranges::any_of(
            request_members, [&](std::string_view member) { return is_filled(record.value(member)); });
        if (is_untrimmed) {
            trim(db, table, record, now);
        }
    } else {
        progress.may_advance = false;
        // All later ones are too recent as well, unless the clock was wrong then.
        progress.is_done = begun <= static_cast<double>(now) && static_cast<double>(now) - begun < month;
    }
}

void trim_step(Connection& db, Table table, std::int64_t now, Progress& progress) {
    const auto end = std::chrono::steady_clock::now() + max_step_time;
    const std::string next = fmt::format(
        "SELECT rowid,payload FROM main.{} WHERE rowid>?1 ORDER BY rowid LIMIT 1", name_of(table));
    while (!progress.is_done && std::chrono::steady_clock::now() < end) {
        std::string sealed;
        {
            Rows rows = db.query(next, progress.row);
            progress.is_done = !rows.next();
            if (progress.is_done) return;
            progress.row = rows.integer(0);
            sealed = rows.text_copy(1);
        }
        trim_if_old(db, table, sealed, now, progress);
        if (progress.may_advance) progress.finished_row = progress.row;
    }
}

}  // namespace

void trim_old_runs(Workspace& workspace, const std::stop_token& stop) {
    const std::int64_t now = base::now_seconds();
    for (const Table table : {Table::tasks, Table::agent_runs}) {
        Progress progress;
        {
            const auto db = workspace.lock();
            const Record before = load_record(*db, Table::settings, progress_row);
            progress.row = progress.finished_row = before ? base::integer(*before, name_of(table)) : 0;
        }
        const std::int64_t begin = progress.finished_row;
        while (!progress.is_done && !stop.stop_requested()) {
            trim_step(*workspace.lock(), table, now, progress);
            workspace.wait_for_disk();
        }
        if (progress.finished_row == begin) continue;
        const auto db = workspace.lock();
        const Record before = load_record(*db, Table::settings, progress_row);
        Json row = before ? *before : Json{{"id", progress_row}};
        row[name_of(table)] = progress.finished_row;
        force_save_record(*db, Table::settings, row);
    }
}

}  // namespace store
