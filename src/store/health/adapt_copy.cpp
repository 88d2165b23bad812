#include "store/health/adapt_copy.h"

#include <algorithm>

#include "base/failure.h"
#include "platform/seal.h"
#include "store/chats/search.h"
#include "store/health/unchanged_copy.h"
#include "store/imports/imports.h"
#include "store/record_index.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "store/startup.h"
#include "store/task_members.h"
#include "store/task_states.h"
#include "store/unreadable_records.h"

namespace health {

namespace {

using store::Table;

constexpr Table adapted_tables[] = {Table::accounts, Table::tasks, Table::import_jobs, Table::attachments};

// Selects records of a table and sets the members in `changes`. Empty conditions match everything.
struct Rule {
    Table table;
    std::vector<std::string_view> kinds;
    std::vector<std::string_view> statuses;
    Json changes;
};

// Applied in this order. Several rules can match one record.
const std::vector<Rule>& rules() {
    static const std::vector<Rule> all = {
        {.table = Table::accounts,
         .changes =
             {{"status", "not-configured"},
              {"models", Json::array()},
              {"capabilities", Json::array()},
              {"diagnostics",
               "Restored from backup. Check connection before use; CLI credentials were not restored."}}},
        {.table = Table::tasks,
         .statuses = store::abandoned_task_states,
         .changes = {{"status", "interrupted"},
                     {"error", "Recovered from backup. Review before requesting a new run."}}},
        {.table = Table::import_jobs,
         .statuses = store::unfinished_import_states,
         .changes = {{"status", "interrupted"}}},
        {.table = Table::attachments,
         .kinds = {"post"},
         .statuses = {"approved", "sending"},
         .changes =
             {{"status", "draft"},
              {"error",
               "Restored from backup. Check that it was not published already, then approve it again."},
              {"mayBeOut", true}}},
    };
    return all;
}

// New status for a single record from a backup. What waited for the user then may have been approved and
// carried out since, so it counts as that.
struct DecidedStatus {
    Table table;
    std::string_view kind;
    std::string_view status;
    const char* new_status;
};
constexpr DecidedStatus decided_since[] = {
    {Table::tasks, "", "waiting-approval", "running"},  {Table::settings, "", "waiting", "running"},
    {Table::settings, "", "pending", "cancelled"},      {Table::attachments, "post", "draft", "approved"},
    {Table::attachments, "post", "failed", "approved"},
};

bool matches_any(const std::vector<std::string_view>& words, const Json& record, const char* member) {
    return words.empty() || std::ranges::any_of(words, [&](std::string_view word) {
               return base::text_equals(record, member, word);
           });
}

bool applies(const Rule& rule, const Json& record) {
    return matches_any(rule.kinds, record, "kind") && matches_any(rule.statuses, record, "status");
}

// Keeps the current record of posts published since the copy was made, so that the user isn't asked to
// publish them again. The same applies to posts that may have been published.
void keep_published_posts(store::Connection& current, store::Connection& copy) {
    for (const store::Record& post : find_records(copy, Table::attachments, {.kind = "post"})) {
        const store::Record current_post =
            load_if_intact(current, Table::attachments, base::text(*post, "id"));
        if (current_post && (matches_any({"sent", "sending"}, *current_post, "status") ||
                             base::flag(*current_post, "mayBeOut")))
            save_record(copy, Table::attachments, *current_post);
    }
}

// A restored workspace is in the state of its backup. Marks work that was in progress as interrupted and
// connections as unchecked; the records tell the user what to check.
void adapt_record(Table table, Json& record) {
    if (!record.is_object()) return;
    for (const Rule& rule : rules()) {
        if (rule.table != table || !applies(rule, record)) continue;
        record.update(rule.changes);
        if (table == Table::tasks) store::save_last_message(record);
    }
    // Others have changed the project's folder since, so the changes of this run can't be determined any
    // more.
    const bool worked_in_copy = base::member(record, store::task::work_copy).is_string();
    if (table == Table::tasks && !worked_in_copy) record.erase("changesUnknown");
}

void adapt_restored_records(store::Connection& db) {
    store::adapt_restored_settings(db);
    for (const Table table : adapted_tables) {
        for (const store::Record& record : store::load_records(db, table)) {
            Json changed = *record;
            adapt_record(table, changed);
            if (changed != *record) store::save_record(db, table, changed);
        }
    }
    base::or_fail("Restored; staging cleanup failed", [&] { db.run("DELETE FROM main.staged"); });
}

}  // namespace

void check_adapted_tables(store::Connection& db) {
    store::load_records(db, Table::settings);
    for (const Table table : adapted_tables)
        store::load_records(db, table);
    if (!store::list_unreadable(db).empty()) throw Failure{platform::sealing_failure};
}

Json adapt_restored_record(Table table, Json record) {
    for (const auto& [restored_table, kind, status, new_status] : decided_since) {
        if (restored_table == table && (kind.empty() || base::text_equals(record, "kind", kind)) &&
            base::text_equals(record, "status", status))
            record["status"] = new_status;
    }
    if (table == Table::settings) store::adapt_restored_setting(record);
    adapt_record(table, record);
    return record;
}

void adapt_copy(const std::filesystem::path& copy, store::Connection* current) {
    store::Connection db{copy, store::Connection::read_write};
    store::open_record_index(db);
    store::open_search_index(db);
    constexpr const char* not_finished = "Cannot finish the restore";
    store::Savepoint savepoint = base::or_fail(not_finished, [&] {
        return store::Savepoint{db, "finish_restore"};
    });
    store::keep_current_settings(current, db);
    if (current) keep_published_posts(*current, db);
    adapt_restored_records(db);
    // Otherwise the next start does it, and the copy counts as changed by the user.
    store::assign_avatars(db);
    save_contents_digest(db);
    base::or_fail(not_finished, [&] { savepoint.release(); });
}

}  // namespace health
