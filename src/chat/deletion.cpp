#include "chat/deletion.h"

#include <algorithm>
#include <chrono>

#include "base/failure.h"
#include "base/ids.h"
#include "chat/settings_rows.h"
#include "providers/session_archive.h"
#include "providers/sessions.h"
#include "store/chats/conversations.h"
#include "store/deletion.h"
#include "store/records.h"
#include "store/task_states.h"

namespace chat {

namespace {

using store::Table;

// Whether the id can only name a direct subfolder.
bool is_folder_name(std::string_view id) {
    return !id.empty() && id.find_first_of("/\\.") == std::string_view::npos;
}

void remove_files(const std::filesystem::path& attachments, const std::string& conversation,
                  const std::vector<std::string>& tasks) {
    static constexpr std::string_view shared[] = {"conversations", "imported", "staging"};
    std::error_code ignored;  // files that are left do no harm
    if (is_folder_name(conversation)) {
        std::filesystem::remove_all(attachments / "conversations" / conversation, ignored);
        std::filesystem::remove_all(attachments / "imported" / conversation, ignored);
    }
    for (const std::string& task : tasks) {
        if (is_folder_name(task) && std::ranges::count(shared, task) == 0)
            std::filesystem::remove_all(attachments / task, ignored);
    }
}

// Deletes the chat's records and returns what is needed to delete its files.
Json delete_records(store::Connection& db, const std::string& id) {
    const store::Record session = store::load_record(db, Table::settings, providers::session_row_id(id));
    store::Savepoint savepoint{db, "delete_chat"};
    const std::vector<std::string> tasks = store::delete_conversation(db, id);
    store::force_delete_record(db, Table::settings, providers::session_row_id(id));
    savepoint.release();
    return {{"id", id}, {"tasks", tasks}, {"session", session ? *session : Json()}};
}

void delete_chat_files(const store::Profile& profile, const Json& chat) {
    const std::string id{base::text(chat, "id")};
    // The chat may exist again, because an import reuses its id.
    if (store::conversation_exists(*profile.workspace.lock(), id)) return;
    remove_files(profile.folder / "attachments", id, base::texts(chat, "tasks"));
    const Json& session = base::member(chat, "session");
    if (session.is_null()) return;
    providers::wait_until_archived(std::string{base::text(session, "sessionId")});
    providers::remove_session_files(profile.folder, session);
}

// Deletes the files of the chats listed in a settings row. The chats themselves are already deleted, so a
// failure is not reported.
void delete_listed_chat_files(const store::Profile& profile, const std::string& row) {
    try {
        const store::Record list = store::load_record(*profile.workspace.lock(), Table::settings, row);
        if (!list) return;
        for (const Json& chat : base::array(*list, "chats"))
            delete_chat_files(profile, chat);
        store::force_delete_record(*profile.workspace.lock(), Table::settings, row);
    } catch (const Failure&) {
        // The next start tries again.
    }
}

}  // namespace

void delete_conversations(const store::Profile& profile, const std::vector<std::string>& ids) {
    std::vector<std::string> rows;
    std::exception_ptr failure;
    // Delete in batches of 50 ms, so that others can use the workspace in between.
    for (auto id = ids.begin(); id != ids.end();) {
        const auto db = profile.workspace.lock();
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds{50};
        store::Savepoint savepoint{*db, "delete_chats"};
        Json deleted = Json::array();
        for (; id != ids.end() && std::chrono::steady_clock::now() < end; ++id) {
            try {
                deleted.push_back(delete_records(*db, *id));
            } catch (const Failure&) {
                failure = std::current_exception();
            }
        }
        if (!deleted.empty()) {
            rows.push_back(std::string{deleted_chats} + base::new_uuid());
            store::save_record(*db, Table::settings, {{"id", rows.back()}, {"chats", std::move(deleted)}});
        }
        savepoint.release();
    }
    for (const std::string& row : rows)
        delete_listed_chat_files(profile, row);
    if (failure) std::rethrow_exception(failure);
}

base::Background::Work delete_leftover_files(const store::Profile& profile) {
    return [&profile, leftover = store::find_ids(*profile.workspace.lock(), Table::settings,
                                                 {.id_prefix = deleted_chats})](const std::stop_token& stop) {
        for (const std::string& row : leftover)
            if (!stop.stop_requested()) delete_listed_chat_files(profile, row);
    };
}

void hide_run(store::Connection& db, std::string_view id) {
    const store::Record stored = store::load_record_strict(db, Table::tasks, id);
    if (!stored) throw Failure{"Run not found"};
    if (std::ranges::count(store::unsuccessful_task_states, base::text(*stored, "status")) == 0)
        throw Failure{"Only a stopped or failed run can be hidden"};
    Json run = *stored;
    run["hidden"] = true;
    store::save_record(db, Table::tasks, run);
}

}  // namespace chat
