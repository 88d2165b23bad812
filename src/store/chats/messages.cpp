#include "store/chats/messages.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/records.h"
#include "store/task_members.h"
#include "store/unreadable.h"

namespace store {

namespace {

Json task_of(const Json& message) {
    return base::member(base::member(message, "metadata"), "taskId");
}

std::int64_t number_of(Rows row) {
    return row.next() ? row.integer(0) : 0;
}

// A chat can be displayed without its organization; only runs need the project.
Json load_conversation_to_show(Connection& db, std::string_view id, bool pass_over) {
    const Record header = pass_over ? load_header(db, id) : nullptr;
    if (!header) return load_conversation(db, id);
    return {{"header", *header}, {"organization", *load_organization(db, id)}};
}

Json load_messages_from(Connection& db, std::string_view conversation, std::int64_t first, bool pass_over) {
    Json loaded = load_conversation_to_show(db, conversation, pass_over);
    Json& messages = loaded["messages"] = Json::array();
    Rows rows = db.query(
        "SELECT payload,id,rowid FROM messages WHERE conversation_id=?1 AND position>=?2 ORDER BY "
        "position,id",
        conversation, first);
    while (rows.next()) {
        Json message =
            pass_over ? open_message(db, rows.text(0), rows.integer(2)) : open_payload(rows.text(0));
        if (message.is_null())
            message = {{"id", rows.text(1)}, {"role", "assistant"}, {"text", ""}, {"unreadable", true}};
        messages.push_back(std::move(message));
    }
    return loaded;
}

// Whether a later run continued that answer and broke off. Its part is in no message.
bool broke_off_later(Connection& db, std::string_view conversation, std::string_view last_task) {
    const std::vector<std::string> tasks = find_ids(db, Table::tasks, {.conversation = conversation});
    const auto last = std::ranges::find(tasks, last_task);
    return last != tasks.end() && std::any_of(std::next(last), tasks.end(), [&](const std::string& id) {
               const Record run = load_record(db, Table::tasks, id);
               const bool has_begun = run && !base::member(*run, "startedAt").is_null();
               return has_begun && (base::flag(*run, task::continued) || base::flag(*run, task::for_task));
           });
}

}  // namespace

bool is_turn(const Json& message) {
    return base::is_text(message, "role", "user") || base::is_text(message, "role", "assistant");
}

bool is_plain_chat(const Json& header) {
    return base::is_text(header, "type", "native") && !base::member(header, "currentNode").is_string();
}

std::string append_message(Connection& db, std::string_view conversation, std::string_view role,
                           std::string_view text, const Json& metadata,
                           const std::optional<std::string>& parent, const std::string& wished) {
    const std::string id = wished.empty() ? base::new_uuid() : wished;
    const Json message{{"id", id},
                       {"sourceId", id},
                       {"parentId", parent ? Json(*parent) : Json()},
                       {"role", role},
                       {"text", text},
                       {"timestamp", base::now_seconds()},
                       {"metadata", metadata}};
    const std::string payload = seal_payload(message);

    Savepoint savepoint{db, "append_message"};
    db.run(
        "INSERT INTO messages(id,conversation_id,position,payload) "
        "VALUES(?1,?2,(SELECT coalesce(max(position),-1)+1 FROM messages WHERE conversation_id=?2),?3)",
        id, conversation, Blob{payload});
    index_message(db, conversation, text);
    savepoint.release();
    return id;
}

bool message_exists(Connection& db, std::string_view id) {
    return db.query("SELECT 1 FROM messages WHERE id=?1", id).next();
}

Json open_message(Connection& db, std::string_view sealed, std::int64_t row) {
    try {
        return open_payload(sealed);
    } catch (const Failure&) {
        note_unreadable(db, {"messages", std::to_string(row)});
        return nullptr;
    }
}

std::size_t count_messages(Connection& db, std::string_view conversation) {
    return static_cast<std::size_t>(
        number_of(db.query("SELECT count(*) FROM messages WHERE conversation_id=?1", conversation)));
}

Json load_messages(Connection& db, std::string_view conversation, bool pass_over) {
    return load_messages_from(db, conversation, 0, pass_over);
}

Json load_newest_messages(Connection& db, std::string_view conversation, std::size_t enough, bool pass_over) {
    constexpr std::size_t many_more = 4;  // times
    if (enough == 0 || count_messages(db, conversation) <= enough * many_more)
        return load_messages(db, conversation, pass_over);
    const std::int64_t first = number_of(db.query(
        "SELECT position FROM messages WHERE conversation_id=?1 ORDER BY position DESC LIMIT 1 OFFSET ?2",
        conversation, enough - 1));
    Json loaded = load_messages_from(db, conversation, first, pass_over);
    loaded["earlier"] = number_of(db.query(
        "SELECT count(*) FROM messages WHERE conversation_id=?1 AND position<?2", conversation, first));
    return loaded;
}

Json load_recent_messages(Connection& db, std::string_view conversation,
                          const std::optional<std::string>& end) {
    Json loaded = load_conversation(db, conversation);
    if (!is_plain_chat(loaded["header"])) {
        loaded = load_messages(db, conversation, true);
        std::erase_if(loaded["messages"].get_ref<Json::array_t&>(),
                      [](const Json& message) { return base::flag(message, "unreadable"); });
        return loaded;
    }

    std::vector<Json> newest;
    Rows rows = db.query(
        "SELECT payload,id,rowid FROM messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC",
        conversation);
    std::optional<std::string> wanted = end;  // id of the next message on the way back; nullopt: any
    while (newest.size() < recent_turns && wanted != "" && rows.next()) {
        if (wanted && rows.text(1) != *wanted) continue;
        Json message = open_message(db, rows.text(0), rows.integer(2));
        if (message.is_null()) {
            wanted.reset();  // its parent id is lost too
            continue;
        }
        wanted = base::optional_text(message, "parentId");
        if (is_turn(message)) newest.push_back(std::move(message));
    }
    std::reverse(newest.begin(), newest.end());
    loaded["messages"] = std::move(newest);
    return loaded;
}

bool continues_session(Connection& db, std::string_view conversation, const Json& task,
                       std::string_view last_task) {
    if (last_task.empty()) return false;
    Json loaded;
    try {
        const Record header = load_header(db, conversation);
        if (!header || !is_plain_chat(*header)) return false;
        loaded = load_recent_messages(db, conversation);
    } catch (const Failure&) {
        return false;  // a new session is started instead
    }
    const Json& messages = loaded["messages"];
    const Json& id = base::member(task, "id");
    const auto prompt = std::find_if(messages.rbegin(), messages.rend(), [&](const Json& message) {
        return base::is_text(message, "role", "user") && task_of(message) == id;
    });
    if (prompt == messages.rend() || std::next(prompt) == messages.rend()) return false;

    const Json& before = *std::next(prompt);
    return base::is_text(before, "role", "assistant") && task_of(before) == last_task &&
           base::member(base::member(before, "metadata"), "tavrelNote").is_null() &&
           !broke_off_later(db, conversation, last_task);
}

}  // namespace store
