#include "store/health/fixups.h"

#include <algorithm>

#include "base/failure.h"
#include "platform/seal.h"
#include "store/chats/search.h"
#include "store/health/unchanged.h"
#include "store/imports/imports.h"
#include "store/record_index.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "store/startup.h"
#include "store/task_members.h"
#include "store/task_states.h"
#include "store/unreadable.h"

namespace health {

namespace {

using store::Table;

constexpr Table settled_tables[] = {Table::accounts, Table::tasks, Table::import_jobs, Table::attachments};

// Selects records of a table and sets the members in `now`. Empty conditions match everything.
struct Rule {
    Table table;
    std::vector<std::string_view> kinds;
    std::vector<std::string_view> statuses;
    Json now;
};

// Applied in this order. Several rules can match one record.
const std::vector<Rule>& rules() {
    static const std::vector<Rule> all = {
        {.table = Table::accounts,
         .now = {{"status", "not-configured"},
                 {"models", Json::array()},
                 {"capabilities", Json::array()},
                 {"diagnostics",
                  "Restored from backup. Check connection before use; CLI credentials were not restored."}}},
        {.table = Table::tasks,
         .statuses = store::abandoned_task_states,
         .now = {{"status", "interrupted"},
                 {"error", "Recovered from backup. Review before requesting a new run."}}},
        {.table = Table::import_jobs,
         .statuses = store::unfinished_import_states,
         .now = {{"status", "interrupted"}}},
        {.table = Table::attachments,
         .kinds = {"post"},
         .statuses = {"approved", "sending"},
         .now = {{"status", "draft"},
                 {"error",
                  "Restored from backup. Check that it was not published already, then approve it again."},
                 {"mayBeOut", true}}},
    };
    return all;
}

// New status for a single record from a backup. What waited for the user then may have been approved and
// carried out since, so it counts as that.
struct Decided {
    Table table;
    std::string_view kind;
    std::string_view status;
    const char* now;
};
constexpr Decided decided_since[] = {
    {Table::tasks, "", "waiting-approval", "running"},  {Table::settings, "", "waiting", "running"},
    {Table::settings, "", "pending", "cancelled"},      {Table::attachments, "post", "draft", "approved"},
    {Table::attachments, "post", "failed", "approved"},
};

bool is_any(const std::vector<std::string_view>& words, const Json& record, const char* member) {
    return words.empty() || std::ranges::any_of(words, [&](std::string_view word) {
               return base::is_text(record, member, word);
           });
}

bool applies(const Rule& rule, const Json& record) {
    return is_any(rule.kinds, record, "kind") && is_any(rule.statuses, record, "status");
}

// Keeps the current record of posts published since the copy was made, so that the user isn't asked to
// publish them again. The same applies to posts that may have been published.
void keep_published_posts(store::Connection& today, store::Connection& copy) {
    for (const store::Record& post : find_records(copy, Table::attachments, {.kind = "post"})) {
        const store::Record now = load_if_sound(today, Table::attachments, base::text(*post, "id"));
        if (now && (is_any({"sent", "sending"}, *now, "status") || base::flag(*now, "mayBeOut")))
            save_record(copy, Table::attachments, *now);
    }
}

// A restored workspace is in the state of its backup. Marks work that was in progress as interrupted and
// connections as unchecked; the records tell the user what to check.
void settle(Table table, Json& record) {
    if (!record.is_object()) return;
    for (const Rule& rule : rules()) {
        if (rule.table != table || !applies(rule, record)) continue;
        record.update(rule.now);
        if (table == Table::tasks) store::keep_last_words(record);
    }
    // Others have changed the project's folder since, so the changes of this run can't be determined any
    // more.
    const bool worked_in_copy = base::member(record, store::task::work_copy).is_string();
    if (table == Table::tasks && !worked_in_copy) record.erase("changesUnknown");
}

void settle_restored_records(store::Connection& db) {
    store::settle_restored_settings(db);
    for (const Table table : settled_tables) {
        for (const store::Record& record : store::load_records(db, table)) {
            Json changed = *record;
            settle(table, changed);
            if (changed != *record) store::save_record(db, table, changed);
        }
    }
    base::or_say("Restored; staging cleanup failed", [&] { db.run("DELETE FROM main.staged"); });
}

}  // namespace

void check_settled_tables(store::Connection& db) {
    store::load_records(db, Table::settings);
    for (const Table table : settled_tables)
        store::load_records(db, table);
    if (!store::list_unreadable(db).empty()) throw Failure{platform::sealing_failure};
}

Json settled_alone(Table table, Json record) {
    for (const auto& [of, kind, status, now] : decided_since) {
        if (of == table && (kind.empty() || base::is_text(record, "kind", kind)) &&
            base::is_text(record, "status", status))
            record["status"] = now;
    }
    if (table == Table::settings) store::settle_restored_setting(record);
    settle(table, record);
    return record;
}

void settle_copy(const std::filesystem::path& copy, store::Connection* today) {
    store::Connection db{copy, store::Connection::read_write};
    store::open_record_index(db);
    store::open_search_index(db);
    constexpr const char* not_finished = "Cannot finish the restore";
    store::Savepoint savepoint = base::or_say(not_finished, [&] {
        return store::Savepoint{db, "finish_restore"};
    });
    store::keep_todays_settings(today, db);
    if (today) keep_published_posts(*today, db);
    settle_restored_records(db);
    store::give_faces(db);  // otherwise the next start does it, and the copy counts as changed by the user
    note_contents(db);
    base::or_say(not_finished, [&] { savepoint.release(); });
}

}  // namespace health
