#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/parallel.h"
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

// All that does not need the database is done beforehand, for some conversations at a time on all processors:
// meanwhile everybody else waits for the lock.
struct Prepared {
    explicit Prepared(std::string_view sealed_row)
        : staged(open_payload(sealed_row)), header(header_of(staged)) {
        const Json& raw = base::member(staged, "raw");
        source_hash = base::sha256_hex(id() + ':' + base::write_json(raw));
        source = seal_payload(raw);
        sealed_header = seal_payload(header);
        for (const Json& message : staged["messages"])
            messages.push_back(seal_payload(message_of(message)));
    }
    const std::string& id() const { return header["id"].get_ref<const std::string&>(); }

    const Json staged;
    const Json header;
    std::string source_hash;
    std::string source;  // sealed, as the rest
    std::string sealed_header;
    std::vector<std::string> messages;
};

// The next staged conversations in the order of their ids.
class StagedRows {
  public:
    StagedRows(Connection& db, std::string_view job) : db_(db), job_(job) {}

    std::vector<std::unique_ptr<Prepared>> next() {
        constexpr std::size_t most_rows = 32;
        constexpr std::size_t enough_bytes = 1 << 20;
        std::vector<std::string> sealed;
        std::size_t bytes = 0;
        Rows rows =
            db_.query("SELECT id,payload FROM staged WHERE job_id=?1 AND id>?2 ORDER BY id", job_, last_);
        while (sealed.size() < most_rows && bytes < enough_bytes && rows.next()) {
            last_ = rows.text(0);
            sealed.push_back(rows.text_copy(1));
            bytes += sealed.back().size();
        }
        std::vector<std::unique_ptr<Prepared>> prepared(sealed.size());
        base::in_parallel(sealed.size(),
                          [&](std::size_t i) { prepared[i] = std::make_unique<Prepared>(sealed[i]); });
        return prepared;
    }

  private:
    Connection& db_;
    std::string_view job_;
    std::string last_;
};

// Merges one staged conversation after the other into the workspace.
class Merge {
  public:
    Merge(Connection& db, std::string_view project) : db_(db), project_(project) {}

    void add(const Prepared& conversation) {
        const std::string& id = conversation.id();
        db_.run("INSERT OR IGNORE INTO source_records(hash,conversation_id,payload) VALUES(?1,?2,?3)",
                conversation.source_hash, id, Blob{conversation.source});
        const bool is_new = insert_conversation(conversation);
        std::uint64_t new_messages = 0;
        for (std::size_t i = 0; i < conversation.messages.size(); ++i)
            new_messages += add_message(id, i, conversation.staged["messages"][i], conversation.messages[i]);
        report_.new_conversations += is_new;
        report_.new_messages += new_messages;
        if (!is_new && new_messages > 0)
            db_.run("UPDATE conversations SET payload=?2 WHERE id=?1", id, Blob{conversation.sealed_header});
        file(id, is_new, base::optional_text(conversation.staged, "destinationProject"));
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
    bool insert_conversation(const Prepared& conversation) {
        db_.run("INSERT OR IGNORE INTO conversations(id,account_id,provider,payload) VALUES(?1,?2,?3,?4)",
                conversation.id(), base::text(conversation.header, "accountId"),
                base::text(conversation.header, "provider"), Blob{conversation.sealed_header});
        return db_.changed_rows() > 0;
    }

    // True for a new message.
    bool add_message(const std::string& conversation, std::size_t position, const Json& message,
                     const std::string& sealed) {
        const std::string_view id = base::text(message, "id");
        db_.run("INSERT OR IGNORE INTO messages(id,conversation_id,position,payload) VALUES(?1,?2,?3,?4)", id,
                conversation, position, Blob{sealed});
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
    StagedRows staged{db, job};
    const auto check_wish = [&] {
        if (cancelled) throw Failure{"Import cancelled; no history changes committed"};
    };
    check_wish();
    for (auto rows = staged.next(); !rows.empty(); rows = staged.next()) {
        for (const auto& conversation : rows) {
            merge.add(*conversation);
            // One by one, so that the file can use the space again at once.
            db.run("DELETE FROM staged WHERE job_id=?1 AND id=?2", job, conversation->id());
            check_wish();
        }
    }
    const Json report = merge.report();
    complete_job(db, job, report);
    savepoint.release();
    index_messages_later(db, before + 1, last_message_row(db));
    return report;
}

}  // namespace store
