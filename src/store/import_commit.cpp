#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "store/conversations.h"
#include "store/imports.h"
#include "store/organization.h"
#include "store/records.h"
#include "store/search.h"

namespace store {

namespace {

using Members = std::initializer_list<const char*>;

void check_texts(const Json& staged, Members required, Members optional) {
    const bool valid =
        staged.is_object() &&
        std::ranges::all_of(required,
                            [&](const char* key) { return base::member(staged, key).is_string(); }) &&
        std::ranges::all_of(optional, [&](const char* key) {
            const Json& value = base::member(staged, key);
            return value.is_null() || value.is_string();
        });
    if (!valid) throw Failure{"Invalid staged data"};
}

Json with_members(const Json& staged, Members keys) {
    Json chosen = Json::object();
    for (const char* const key : keys)
        chosen[key] = base::member(staged, key);
    return chosen;
}

Json message_of(const Json& staged) {
    check_texts(staged, {"id", "sourceId", "role", "text"}, {"parentId"});
    if (!staged.contains("timestamp") || !staged.contains("metadata")) throw Failure{"Invalid staged data"};
    return with_members(staged, {"id", "sourceId", "parentId", "role", "text", "timestamp", "metadata"});
}

Json header_of(const Json& staged) {
    check_texts(staged, {"id", "sourceId", "provider", "accountId", "title"}, {"currentNode"});
    if (!base::member(staged, "messages").is_array()) throw Failure{"Invalid staged data"};
    Json header = with_members(
        staged, {"id", "sourceId", "title", "timestamp", "currentNode", "accountId", "provider"});
    header["type"] = "imported";
    header["warnings"] = base::texts(staged, "warnings");
    return header;
}

// Merges one staged conversation after the other into the workspace.
class Merge {
  public:
    Merge(Connection& db, std::string_view project) : db_(db), project_(project) {}

    void add(const Json& staged) {
        const Json header = header_of(staged);
        const std::string& id = header["id"].get_ref<const std::string&>();
        keep_source(id, base::member(staged, "raw"));
        const bool is_new = insert_conversation(id, header);
        std::uint64_t new_messages = 0;
        std::int64_t position = 0;
        for (const Json& message : staged["messages"])
            new_messages += add_message(id, position++, message_of(message));
        report_.new_conversations += is_new;
        report_.new_messages += new_messages;
        if (!is_new && new_messages > 0)
            db_.run("UPDATE conversations SET payload=?2 WHERE id=?1", id, Blob{seal_payload(header)});
        file(id, is_new, base::optional_text(staged, "destinationProject"));
        if (is_new || new_messages > 0) index_conversation(db_, id);
    }

    Json report() const {
        return {{"newConversations", report_.new_conversations},
                {"newMessages", report_.new_messages},
                {"updatedMessages", report_.updated_messages},
                {"conflicts", report_.conflicts},
                {"deduplicated", true}};
    }

  private:
    void keep_source(const std::string& id, const Json& raw) {
        const std::string text = base::write_json(raw);
        db_.run("INSERT OR IGNORE INTO source_records(hash,conversation_id,payload) VALUES(?1,?2,?3)",
                base::sha256_hex(id + ":" + text), id, Blob{seal_payload(raw)});
    }

    bool insert_conversation(const std::string& id, const Json& header) {
        db_.run("INSERT OR IGNORE INTO conversations(id,account_id,provider,payload) VALUES(?1,?2,?3,?4)", id,
                base::text(header, "accountId"), base::text(header, "provider"), Blob{seal_payload(header)});
        return db_.changed_rows() > 0;
    }

    // True for a new message.
    bool add_message(const std::string& conversation, std::int64_t position, const Json& message) {
        const std::string_view id = base::text(message, "id");
        db_.run("INSERT OR IGNORE INTO messages(id,conversation_id,position,payload) VALUES(?1,?2,?3,?4)", id,
                conversation, position, Blob{seal_payload(message)});
        if (db_.changed_rows() > 0) return true;
        merge_message(conversation, id, message);
        return false;
    }

    void merge_message(const std::string& conversation, std::string_view id, const Json& message) {
        std::optional<Json> stored;
        {
            Rows rows = db_.query("SELECT payload FROM messages WHERE id=?1 AND conversation_id=?2", id,
                                  conversation);
            if (rows.next()) stored = open_payload(rows.text(0));
        }
        const std::string_view text = base::text(message, "text");
        if (!stored || base::text(*stored, "text") == text)
            return;  // null: it belongs to another conversation
        if (base::member(*stored, "role") != message["role"] ||
            !text.starts_with(base::text(*stored, "text"))) {
            ++report_.conflicts;
            return;
        }
        (*stored)["text"] = text;
        db_.run("UPDATE messages SET payload=?2 WHERE id=?1", id, Blob{seal_payload(*stored)});
        index_message(db_, conversation, text);  // its earlier words stay findable too
        ++report_.updated_messages;
    }

    void file(const std::string& id, bool is_new, const std::optional<std::string>& own_project) {
        if (!own_project && project_.empty()) return;
        Json organization = *load_organization(db_, id);
        if (!is_new && !base::text(organization, "projectId").empty()) return;
        organization["projectId"] = own_project.value_or(std::string{project_});
        save_organization(db_, id, organization);
    }

    struct Report {
        std::uint64_t new_conversations = 0;
        std::uint64_t new_messages = 0;
        std::uint64_t updated_messages = 0;
        std::uint64_t conflicts = 0;
    };
    Connection& db_;
    std::string_view project_;
    Report report_;
};

std::int64_t last_message_row(Connection& db) {
    Rows rows = db.query("SELECT coalesce(max(rowid),0) FROM messages");
    rows.next();
    return rows.integer(0);
}

void complete_job(Connection& db, std::string_view id, const Json& report) {
    const Record record = load_record(db, Table::import_jobs, id);
    if (!record) return;
    Json job = *record;
    job["status"] = "completed";
    job["report"] = report;
    save_record(db, Table::source_imports, job);
    save_record(db, Table::import_jobs, job);
}

}  // namespace

Json commit_import(Connection& db, std::string_view job, std::string_view project,
                   const std::atomic<bool>& cancelled) {
    if (!project.empty() && !load_record(db, Table::projects, project))
        throw Failure{"Destination project does not exist"};

    Savepoint savepoint{db, "commit_import"};
    const std::int64_t before = last_message_row(db);
    Merge merge{db, project};
    std::string last;
    for (;;) {
        if (cancelled) throw Failure{"Import cancelled; no history changes committed"};
        Json staged;
        {
            Rows rows = db.query(
                "SELECT id,payload FROM staged WHERE job_id=?1 AND id>?2 ORDER BY id LIMIT 1", job, last);
            if (!rows.next()) break;
            last = rows.text(0);
            staged = open_payload(rows.text(1));
        }
        merge.add(staged);
        // Row by row, so that the file can use the space again at once.
        db.run("DELETE FROM staged WHERE job_id=?1 AND id=?2", job, last);
    }
    const Json report = merge.report();
    complete_job(db, job, report);
    savepoint.release();
    index_messages_later(db, before + 1, last_message_row(db));
    return report;
}

}  // namespace store
