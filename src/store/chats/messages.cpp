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
#include "store/unreadable_records.h"

namespace store {

namespace {

Json task_of(const Json& message) {
    return base::member(base::member(message, "metadata"), "taskId");
}

std::int64_t read_number(Rows row) {
    return row.next() ? row.integer(0) : 0;
}

// A chat can be displayed without its organization; only runs need the project.
Json load_conversation_to_show(Connection& db, std::string_view id, bool skip_unreadable) {
    const Record header = skip_unreadable ? load_header(db, id) : nullptr;
    if (!header) return load_conversation(db, id);
    return {{"header", *header}, {"organization", *load_organization(db, id)}};
}

Json load_messages_from(Connection& db, std::string_view conversation, std::int64_t first,
                        bool skip_unreadable) {
    Json loaded = load_conversation_to_show(db, conversation, skip_unreadable);
    Json& messages = loaded["messages"] = Json::array();
    Rows rows = db.query(
        "SELECT payload,id,rowid FROM messages WHERE conversation_id=?1 AND position>=?2 ORDER BY "
        "position,id",
        conversation, first);
    while (rows.next()) {
        Json message =
            skip_unreadable ? open_message(db, rows.text(0), rows.integer(2)) : open_payload(rows.text(0));
        if (message.is_null())
            message = {{"id", rows.text(1)}, {"role", "assistant"}, {"text", ""}, {"unreadable", true}};
        messages.push_back(std::move(message));
    }
    return loaded;
}

// Whether a later run continued that answer and broke off. Its part is in no message.
bool was_continuation_interrupted(Connection& db, std::string_view conversation, std::string_view last_task) {
    const std::vector<std::string> tasks = find_ids(db, Table::tasks, {.conversation = conversation});
    const auto last = std::ranges::find(tasks, last_task);
    return last != tasks.end() && std::any_of(std::next(last), tasks.end(), [&](const std::string& id) {
               const Record run = load_record(db, Table::tasks, id);
               const bool has_begun = run && !base::member(*run, "startedAt").is_null();
               return has_begun &&
                      (base::flag(*run, task::continued) || base::flag(*run, task::restarted_for_task));
           });
}

}  // namespace

bool is_turn(const Json& message) {
    return base::text_equals(message, "role", "user") || base::text_equals(message, "role", "assistant");
}

bool is_native_chat(const Json& header) {
    return base::text_equals(header, "type", "native") && !base::member(header, "currentNode").is_string();
}

std::string append_message(Connection& db, std::string_view conversation, std::string_view role,
                           std::string_view text, const Json& metadata,
                           const std::optional<std::string>& parent, const std::string& requested_id) {
    const std::string id = requested_id.empty() ? base::new_uuid() : requested_id;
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
        mark_unreadable(db, {"messages", std::to_string(row)});
        return nullptr;
    }
}

std::size_t count_messages(Connection& db, std::string_view conversation) {
    return static_cast<std::size_t>(
        read_number(db.query("SELECT count(*) FROM messages WHERE conversation_id=?1", conversation)));
}

Json load_messages(Connection& db, std::string_view conversation, bool skip_unreadable) {
    return load_messages_from(db, conversation, 0, skip_unreadable);
}

Json load_newest_messages(Connection& db, std::string_view conversation, std::size_t count,
                          bool skip_unreadable) {
    constexpr std::size_t many_more = 4;  // times
    if (count == 0 || count_messages(db, conversation) <= count * many_more)
        return load_messages(db, conversation, skip_unreadable);
    const std::int64_t first = read_number(db.query(
        "SELECT position FROM messages WHERE conversation_id=?1 ORDER BY position DESC LIMIT 1 OFFSET ?2",
        conversation, count - 1));
    Json loaded = load_messages_from(db, conversation, first, skip_unreadable);
    loaded["earlier"] = read_number(db.query(
        "SELECT count(*) FROM messages WHERE conversation_id=?1 AND position<?2", conversation, first));
    return loaded;
}

Json load_recent_messages(Connection& db, std::string_view conversation,
                          const std::optional<std::string>& end) {
    Json loaded = load_conversation(db, conversation);
    if (!is_native_chat(loaded["header"])) {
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
        if (!header || !is_native_chat(*header)) return false;
        loaded = load_recent_messages(db, conversation);
    } catch (const Failure&) {
        return false;  // a new session is started instead
    }
    const Json& messages = loaded["messages"];
    const Json& id = base::member(task, "id");
    const auto prompt = std::find_if(messages.rbegin(), messages.rend(), [&](const Json& message) {
        return base::text_equals(message, "role", "user") && task_of(message) == id;
    });
    if (prompt == messages.rend() || std::next(prompt) == messages.rend()) return false;

    const Json& before = *std::next(prompt);
    return base::text_equals(before, "role", "assistant") && task_of(before) == last_task &&
           base::member(base::member(before, "metadata"), "tavrelNote").is_null() &&
           !was_continuation_interrupted(db, conversation, last_task);
}

}  // namespace store
