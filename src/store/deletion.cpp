#include "store/deletion.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "store/chats/conversations.h"
#include "store/chats/saved_search_index.h"
#include "store/chats/search.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "store/task_states.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

namespace fs = std::filesystem;

// Removes the id from a list. Returns whether it was there.
bool remove_from_list(Json& record, const char* list, std::string_view id) {
    if (!base::member(record, list).is_array()) return false;
    Json::array_t& ids = record[list].get_ref<Json::array_t&>();
    return std::erase_if(ids, [&](const Json& item) { return item == id; }) > 0;
}

bool clear(Json& record, const char* member, std::string_view id) {
    if (!base::text_equals(record, member, id)) return false;
    record[member] = "";
    return true;
}

// `change` returns whether it changed the record.
template <class Change>
void change_agents(Connection& db, Change&& change) {
    for (const Record& record : load_records(db, Table::agents)) {
        Json agent = *record;
        if (change(agent)) save_record(db, Table::agents, agent);
    }
}

void remove_agent(Connection& db, std::string_view id) {
    const auto conversations = readable_conversations(db).conversations;
    for (const auto& conversation : *conversations) {
        if (!base::text_equals(*conversation->header, "agentId", id)) continue;
        Json header = *conversation->header;
        header["agentId"] = nullptr;
        db.run("UPDATE conversations SET payload=?2 WHERE id=?1", conversation->id,
               Blob{seal_payload(header)});
    }
    change_agents(db, [&](Json& agent) {
        const bool was_junior = remove_from_list(agent, "juniors", id);
        return clear(agent, "advisorId", id) || was_junior;
    });
    force_delete_record(db, Table::agents, id);
}

void remove_project(Connection& db, std::string_view id) {
    const auto conversations = readable_conversations(db).conversations;
    for (const auto& conversation : *conversations) {
        Json organization = *conversation->organization;
        if (!clear(organization, "projectId", id)) continue;
        db.run("UPDATE organization SET payload=?2 WHERE conversation_id=?1", conversation->id,
               Blob{seal_payload(organization)});
    }
    change_agents(db, [&](Json& agent) { return remove_from_list(agent, "projects", id); });
    force_delete_record(db, Table::projects, id);
}

// Frees accounts that were blocked as duplicates of this one.
void unblock_duplicates(Connection& db, std::string_view id) {
    for (const Record& record : load_records(db, Table::accounts)) {
        if (!base::text_equals(*record, "duplicateOf", id)) continue;
        Json account = *record;
        account["duplicateOf"] = nullptr;
        account["diagnostics"] = "Configuration changed. Check connection.";
        save_record(db, Table::accounts, account);
    }
}

void remove_account(Connection& db, std::string_view id) {
    change_agents(db, [&](Json& agent) {
        const bool was_fallback = remove_from_list(agent, "fallbackAccounts", id);
        const bool was_its_own = clear(agent, "accountId", id);
        if (was_its_own) agent["model"] = "";
        return was_its_own || was_fallback;
    });
    unblock_duplicates(db, id);
    remove_account_from_settings(db, id);
    force_delete_record(db, Table::accounts, id);
}

// Contains the sign-in folders of deleted accounts, by account id, until they are removed.
fs::path deleted_sign_ins(const fs::path& profile) {
    return profile / "deleted-sign-ins";
}

// The folder in which an account's agent program keeps its sign-in. Moved aside, and back again unless
// release() is called.
class SignInFolder {
  public:
    SignInFolder(const fs::path& profile, std::string_view account) {
        if (!base::is_plain_id(account))
            throw Failure{"Cannot remove an account with an invalid profile identifier"};
        if (profile.empty()) throw Failure{"Cannot locate the isolated account profile"};
        folder_ = profile / "profiles" / account;
        if (!fs::exists(fs::symlink_status(folder_))) return;
        base::or_fail("Could not remove the isolated sign-in; close its CLI and retry", [&] {
            const fs::path moved_to = deleted_sign_ins(profile) / account;
            base::make_private_folder(moved_to.parent_path());
            base::remove_recursively(moved_to);
            fs::rename(folder_, moved_to);
            moved_to_ = moved_to;
        });
    }
    ~SignInFolder() {
        std::error_code ignored;
        if (!moved_to_.empty()) fs::rename(moved_to_, folder_, ignored);
    }
    SignInFolder(const SignInFolder&) = delete;
    fs::path release() { return std::exchange(moved_to_, {}); }

  private:
    fs::path folder_;
    fs::path moved_to_;  // empty if there is nothing to move back
};

constexpr const char* chat_has_running_work = "Stop or decide this chat's running work before deleting it";

// Returns the teams that were started from the chat. Skips unreadable messages, which must not prevent the
// deletion.
std::set<std::string> teams_of(Connection& db, std::string_view conversation) {
    std::set<std::string> teams;
    Rows rows = db.query("SELECT payload FROM messages WHERE conversation_id=?1", conversation);
    while (rows.next()) {
        try {
            const QuickRecord message{rows.text(0)};
            const std::string_view id = message.text("metadata", "teamRunId");
            if (!id.empty()) teams.emplace(id);
        } catch (const Failure&) {
            continue;
        }
    }
    return teams;
}

// Also deletes the hidden chats in which the members worked. Returns the ids of the deleted tasks.
std::set<std::string> delete_teams(Connection& db, std::string_view conversation) {
    std::set<std::string> deleted;
    for (const std::string& id : teams_of(db, conversation)) {
        const Record team = load_record(db, Table::settings, id);
        if (!team) continue;
        if (base::text_equals(*team, "status", "running")) throw Failure{chat_has_running_work};
        for (const std::string& task : base::texts(*team, "taskIds")) {
            const Record run = load_record(db, Table::tasks, task);
            const std::string team_chat{run ? base::text(*run, "conversationId") : std::string_view{}};
            if (team_chat.empty() || team_chat == conversation || !conversation_exists(db, team_chat))
                continue;
            for (std::string& deleted_id : delete_conversation(db, team_chat))
                deleted.insert(std::move(deleted_id));
        }
        force_delete_record(db, Table::settings, id);
    }
    return deleted;
}

// Whether another conversation keeps the task. The first message to an imported chat is answered in a new
// one.
bool belongs_to_another(Connection& db, std::string_view task, std::string_view conversation) {
    const Record run = load_record(db, Table::tasks, task);
    const std::string_view task_chat = run ? base::text(*run, "conversationId") : std::string_view{};
    return task_chat != conversation && conversation_exists(db, task_chat);
}

// Whether a running team uses the record. A team keeps the project, agents and accounts that the user
// confirmed at its start, and most of them have no task at the moment.
bool is_used_by_team(Connection& db, Table table, std::string_view id) {
    const auto is_member = [&](const Json& member) {
        const char* const part = table == Table::agents ? "agent" : "account";
        return base::text_equals(base::member(member, part), "id", id);
    };
    const auto uses_record = [&](const Record& team) {
        const Json& scope = base::member(*team, "snapshot");
        if (table == Table::projects) return base::text_equals(scope, "projectId", id);
        return is_member(base::member(scope, "lead")) ||
               std::ranges::any_of(base::array(scope, "workers"), is_member);
    };
    return std::ranges::any_of(
        find_records(db, Table::settings, {.kind = "team-run", .statuses = {"running"}}), uses_record);
}

// Deletes the app's own notes and summary of the conversation, which other agents would still read. Notes by
// agents or the user stay.
void delete_notes_of(Connection& db, std::string_view conversation, const std::set<std::string>& tasks) {
    for (const std::string& id :
         find_ids(db, Table::memory, {.kind = "run-digest", .conversation = conversation}))
        force_delete_record(db, Table::memory, id);
    for (const std::string& task : tasks)
        force_delete_record(db, Table::memory, "auto-" + task);
    force_delete_record(db, Table::memory, "summary-" + std::string{conversation});
}

struct DeletableKind {
    Table table;
    std::string_view RecordFilter::*used_by;  // the member that selects tasks using it; null: none do
    const char* in_use_message;               // error message while tasks use it
    void (*remove)(Connection& db, std::string_view id);
};
constexpr const char* record_has_pending_tasks = "Finish, cancel or reject this record's pending tasks first";
constexpr DeletableKind kinds[] = {
    {Table::agents, &RecordFilter::agent, record_has_pending_tasks, remove_agent},
    {Table::projects, &RecordFilter::project, record_has_pending_tasks, remove_project},
    {Table::accounts, &RecordFilter::account, "Finish, cancel or reject this account's pending tasks first",
     remove_account},
    {Table::memory, nullptr, nullptr, delete_note},
};

}  // namespace

fs::path delete_with_references(Connection& db, std::string_view name, std::string_view id) {
    const DeletableKind* const kind =
        std::ranges::find(kinds, name, [](const DeletableKind& known) { return name_of(known.table); });
    if (kind == std::end(kinds)) throw Failure{"Only agents and projects can be deleted"};

    Savepoint savepoint{db, "delete_with_references"};
    if (!has_record(db, kind->table, id)) throw Failure{"Record not found"};
    const Record record = load_record(db, kind->table, id);
    if (kind->used_by) {
        RecordFilter pending{.statuses = blocking_task_states};
        pending.*kind->used_by = id;
        if (!find_ids(db, Table::tasks, pending).empty() || is_used_by_team(db, kind->table, id))
            throw Failure{kind->in_use_message};
    }
    kind->remove(db, id);
    std::optional<SignInFolder> sign_in;
    if (kind->table == Table::accounts && !(record && base::text_equals(*record, "profile", "default")))
        sign_in.emplace(db.file().parent_path(), id);
    savepoint.release();
    return sign_in ? sign_in->release() : fs::path{};
}

void restore_sign_ins(Connection& db) {
    const fs::path profile = db.file().parent_path();
    for (const fs::path& moved : base::entries_of(deleted_sign_ins(profile))) {
        std::error_code ignored;
        const fs::path original = profile / "profiles" / moved.filename();
        if (has_record(db, Table::accounts, moved.filename().native()) && !fs::exists(original, ignored))
            fs::rename(moved, original, ignored);
    }
}

void delete_notes_of_deleted_chats(Connection& db) {
    constexpr const char* done = "migration:notes-of-deleted-chats";
    if (has_record(db, Table::settings, done)) return;
    Savepoint savepoint{db, "notes_of_deleted_chats"};
    for (const char* const kind : {"run-digest", "conversation-summary"}) {
        for (const Record& note : find_records(db, Table::memory, {.kind = kind})) {
            const std::string_view id = base::text(*note, "id");
            const std::string_view chat =
                id.starts_with("summary-") ? id.substr(8) : base::text(*note, "conversationId");
            if (!chat.empty() && !conversation_exists(db, chat)) delete_record(db, Table::memory, id);
        }
    }
    save_record(db, Table::settings, {{"id", done}, {"kind", "migration"}});
    savepoint.release();
}

void delete_note(Connection& db, std::string_view id) {
    delete_saved_index(db);
    force_delete_record(db, Table::memory, id);
}

std::vector<std::string> delete_conversation(Connection& db, std::string_view id) {
    Savepoint savepoint{db, "delete_conversation"};
    if (!conversation_exists(db, id)) throw Failure{"Conversation not found"};
    std::set<std::string> tasks = delete_teams(db, id);
    for (RecordFilter filter : {RecordFilter{.conversation = id}, RecordFilter{.context = id}}) {
        for (std::string& task : find_ids(db, Table::tasks, filter))
            if (!belongs_to_another(db, task, id)) tasks.insert(std::move(task));
        filter.statuses = open_task_states;
        if (!find_ids(db, Table::tasks, filter).empty()) throw Failure{chat_has_running_work};
    }

    {
        Rows messages = db.query("DELETE FROM messages WHERE conversation_id=?1 RETURNING rowid", id);
        while (messages.next())
            unmark_unreadable(db, {"messages", std::to_string(messages.integer(0))});
    }
    for (const char* const table : {"organization", "source_records"})
        db.run("DELETE FROM " + std::string{table} + " WHERE conversation_id=?1", id);
    db.run("DELETE FROM conversations WHERE id=?1", id);
    remove_conversation_text(db, id);
    for (const std::string& task : tasks) {
        for (const Table table : {Table::tasks, Table::approvals, Table::agent_runs})
            force_delete_record(db, table, task);
    }
    delete_notes_of(db, id, tasks);
    delete_saved_index(db);
    savepoint.release();
    unmark_unreadable(db, {"conversations", std::string{id}});
    db.payloads.remove("conversations", id);
    db.payloads.remove("organization", id);
    return {tasks.begin(), tasks.end()};
}

}  // namespace store
