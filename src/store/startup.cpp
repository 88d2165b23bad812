#include "store/startup.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/time.h"
#include "store/chats/titles.h"
#include "store/deletion.h"
#include "store/imports/imports.h"
#include "store/imports/steps.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace store {

namespace {

void add_first_records(Connection& db) {
    constexpr std::pair<const char*, const char*> providers[] = {
        {"openai", "OpenAI"}, {"anthropic", "Anthropic"}, {"zozeva", "Zozeva"}, {"ollama", "Ollama"}};
    for (const auto& [id, name] : providers) {
        if (!has_record(db, Table::providers, id))
            save_record(db, Table::providers, {{"id", id}, {"name", name}});
    }
    if (!has_record(db, Table::settings, "seed-complete"))
        save_record(db, Table::settings, {{"id", "seed-complete"}});
}

bool conversation_uses(Connection& db, std::string_view account) {
    Rows rows = db.query("SELECT payload FROM main.conversations");
    while (rows.next()) {
        try {
            if (base::text_equals(open_payload(rows.text(0)), "accountId", account)) return true;
        } catch (const Failure&) {
            // An unreadable conversation doesn't count as using the account.
        }
    }
    return false;
}

bool is_account_used(Connection& db, std::string_view account) {
    for (const Table table : {Table::tasks, Table::agents, Table::import_jobs, Table::settings}) {
        if (!find_ids(db, table, {.account = account}).empty()) return true;
    }
    return conversation_uses(db, account);
}

// Migration: removes two placeholder accounts of early workspaces.
void drop_placeholder_accounts(Connection& db) {
    constexpr const char* done = "placeholder-accounts-dropped";
    if (has_record(db, Table::settings, done)) return;
    for (const char* const id : {"zozeva-local", "ollama-local"}) {
        const Record account = load_record(db, Table::accounts, id);
        if (!account || base::text_equals(*account, "status", "connected") || is_account_used(db, id))
            continue;
        delete_record(db, Table::accounts, id);
    }
    save_record(db, Table::settings, {{"id", done}});
}

bool is_placeholder_title(std::string_view title) {
    return title.size() >= 9 && title.starts_with("Imported ") && title.ends_with(" session");
}

// Returns nullopt if the conversation has a title or none can be found.
std::optional<Json> with_better_title(Connection& db, std::string_view id, std::string_view sealed) {
    try {
        Json conversation = open_payload(sealed);
        if (!is_placeholder_title(base::text(conversation, "title"))) return std::nullopt;
        const auto title = title_from_messages(first_messages(db, id));
        if (!title) return std::nullopt;
        conversation["title"] = *title;
        return conversation;
    } catch (const Failure&) {
        return std::nullopt;  // skipped, the others still get a title
    }
}

// Migration: adds titles to agent sessions that were imported without one.
void retitle_imported_sessions(Connection& db) {
    constexpr const char* done = "migration:sessions-retitled";
    if (has_record(db, Table::settings, done)) return;
    std::vector<std::pair<std::string, Json>> retitled;
    {
        Rows rows = db.query("SELECT id,payload FROM main.conversations");
        while (rows.next()) {
            if (auto conversation = with_better_title(db, rows.text(0), rows.text(1)))
                retitled.emplace_back(rows.text(0), std::move(*conversation));
        }
    }
    Savepoint savepoint{db, "retitle"};
    for (const auto& [id, conversation] : retitled) {
        const std::string sealed = seal_payload(conversation);
        db.run("UPDATE main.conversations SET payload=?2 WHERE id=?1", id, Blob{sealed});
    }
    save_record(db, Table::settings, {{"id", done}, {"kind", "migration"}, {"at", base::now_seconds()}});
    savepoint.release();
}

// Work that was in progress when the program ended. `changes`: members to set besides the status
// "interrupted".
struct Unfinished {
    Table table;
    RecordFilter filter;
    Json changes;
};

std::vector<Unfinished> unfinished_work() {
    return {
        {Table::tasks, {.statuses = abandoned_task_states}, {{"error", interrupted_run_failure}}},
        {Table::import_jobs, {.statuses = unfinished_import_states}, Json::object()},
    };
}

void mark_interrupted_work(Connection& db) {
    for (const auto& [table, filter, changes] : unfinished_work()) {
        const std::vector<Record> records = find_records(db, table, filter);
        if (records.empty()) continue;
        Savepoint savepoint{db, "interrupted"};
        for (const Record& record : records) {
            Json changed = *record;
            changed["status"] = "interrupted";
            changed.update(changes);
            if (table == Table::tasks) save_last_message(changed);
            save_record(db, table, changed);
        }
        savepoint.release();
    }
}

}  // namespace

void save_last_message(Json& run) {
    const std::string_view last_answer = base::text(run, task::last_answer);
    if (!last_answer.empty() && base::text(run, task::partial_answer).empty())
        run[task::partial_answer] = last_answer;
}

void assign_avatars(Connection& db) {
    constexpr int faces = 36;
    int next = 0;
    for (const Record& agent : load_records(db, Table::agents)) {
        const int face = next++ % faces + 1;
        const std::string_view avatar = base::text(*agent, "avatar");
        if (!avatar.empty() && !avatar.starts_with("draw-")) continue;
        Json changed = *agent;
        changed["avatar"] = fmt::format("agent-avatar-{:02}", face);
        save_record(db, Table::agents, changed);
    }
}

const std::vector<StartupStep>& startup_steps() {
    static const std::vector<StartupStep> steps = {
        add_first_records,
        drop_placeholder_accounts,
        retitle_imported_sessions,
        mark_interrupted_work,
        mark_interrupted_settings,
        restore_sign_ins,
        collect_abandoned_imports,
        assign_avatars,
        delete_notes_of_deleted_chats,
    };
    return steps;
}

}  // namespace store
