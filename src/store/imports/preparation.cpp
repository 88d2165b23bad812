#include "store/imports/preparation.h"

#include <algorithm>
#include <future>

#include "base/failure.h"
#include "base/ids.h"
#include "base/members.h"
#include "base/parallel.h"
#include "store/chats/conversations.h"
#include "store/imports/steps.h"
#include "store/quick_record.h"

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

Json message_of(const Json& staged) {
    check_texts(staged, {"id", "sourceId", "role", "text"}, {"parentId"});
    if (!staged.contains("timestamp") || !staged.contains("metadata")) throw Failure{"Invalid staged data"};
    return base::members(staged, {"id", "sourceId", "parentId", "role", "text", "timestamp", "metadata"});
}

Json header_of(const Json& staged) {
    check_texts(staged, {"id", "sourceId", "provider", "accountId", "title"}, {"currentNode"});
    if (!base::member(staged, "messages").is_array()) throw Failure{"Invalid staged data"};
    Json header = base::members(
        staged, {"id", "sourceId", "title", "timestamp", "currentNode", "accountId", "provider"});
    header["type"] = "imported";
    header["warnings"] = base::texts(staged, "warnings");
    return header;
}

struct SealedMessage {
    Json message;
    std::size_t position;
    std::string sealed;
};

// A staged conversation, sealed for storage.
struct SealedConversation {
    explicit SealedConversation(std::string_view row) {
        const Json staged = open_payload(row);
        const Json header = header_of(staged);
        ready = {.id = header["id"],
                 .account = header["accountId"],
                 .provider = header["provider"],
                 .header = seal_payload(header),
                 .project = base::optional_text(staged, "destinationProject"),
                 .shown_title = std::string{base::text(staged, "shownTitle")}};
        const Json& raw = base::member(staged, "raw");
        source_hash = base::sha256_hex(ready.id + ':' + base::serialize_json(raw));
        source = seal_payload(raw);
        for (const Json& message : staged["messages"]) {
            Json stored = message_of(message);
            std::string sealed = seal_payload(stored);
            messages.push_back({std::move(stored), messages.size(), std::move(sealed)});
        }
    }
    PreparedConversation ready;
    std::size_t size() const {
        std::size_t size = source.size();
        for (const SealedMessage& message : messages)
            size += message.sealed.size();
        return size;
    }
    std::string source_hash;
    std::string source;
    std::vector<SealedMessage> messages;
    std::size_t written = 0;
};

// Reads staged conversations in the order of their ids and prepares them in parallel.
class StagedRows {
  public:
    StagedRows(Connection& reader, std::string_view job) : reader_(reader), job_(job) {}

    std::vector<std::unique_ptr<SealedConversation>> next() {
        constexpr std::size_t max_rows = 32;
        constexpr std::size_t min_batch_bytes = 1 << 20;
        std::vector<std::string> staged;
        std::size_t bytes = 0;
        Rows rows =
            reader_.query("SELECT id,payload FROM staged WHERE job_id=?1 AND id>?2 ORDER BY id", job_, last_);
        while (staged.size() < max_rows && bytes < min_batch_bytes && rows.next()) {
            last_ = rows.text(0);
            staged.push_back(rows.text_copy(1));
            bytes += staged.back().size();
        }
        std::vector<std::unique_ptr<SealedConversation>> sealed(staged.size());
        base::in_parallel(staged.size(), [&](std::size_t i) {
            sealed[i] = std::make_unique<SealedConversation>(staged[i]);
        });
        return sealed;
    }

  private:
    Connection& reader_;
    std::string_view job_;
    std::string last_;
};

// Returns false for an unreadable message: it stays as it is and must not block the import.
bool differs(std::string_view stored, const Json& message) {
    try {
        return QuickRecord{stored}.text("text") != base::text(message, "text");
    } catch (const Failure&) {
        return false;
    }
}

// Removes messages that the workspace already has.
void remove_known_messages(Connection& reader, SealedConversation& conversation) {
    PreparedConversation& ready = conversation.ready;
    ready.is_new = !conversation_exists(reader, ready.id);
    if (ready.is_new) return;
    std::erase_if(conversation.messages, [&](SealedMessage& item) {
        Rows rows = reader.query("SELECT conversation_id,payload FROM messages WHERE id=?1",
                                 base::text(item.message, "id"));
        if (!rows.next()) return false;
        if (rows.text(0) == ready.id && differs(rows.text(1), item.message))
            ready.differing.push_back(std::move(item.message));
        return true;
    });
}

std::int64_t last_message_row(Connection& db) {
    Rows rows = db.query("SELECT coalesce(max(rowid),0) FROM messages");
    rows.next();
    return rows.integer(0);
}

class Writer {
  public:
    Writer(Workspace& workspace, std::string_view job, Preparation& result)
        : workspace_(workspace), job_(job), result_(result) {}

    // Short conversations share a step, since each step has a fixed cost.
    void write(const std::vector<std::unique_ptr<SealedConversation>>& conversations,
               const std::function<void()>& check_canceled) {
        std::size_t size = 0;
        for (const auto& conversation : conversations)
            size += conversation->size();
        require_import_space(workspace_, size);
        for (auto next = conversations.begin(); next != conversations.end();) {
            check_canceled();
            ImportStep step{workspace_};
            const std::int64_t before = last_message_row(*step);
            while (next != conversations.end() && !step.is_time_up() && write_some(step, **next))
                ++next;
            add_row_range(before + 1, last_message_row(*step));
            step.commit();
        }
        for (const auto& conversation : conversations)
            result_.conversations.push_back(std::move(conversation->ready));
    }

  private:
    // Returns false if the step ends before the conversation does.
    bool write_some(const ImportStep& step, SealedConversation& conversation) {
        PreparedConversation& ready = conversation.ready;
        const std::string conversation_id = ready.is_new ? ready.id : temporary_conversation_id(ready.id);
        for (std::size_t& written = conversation.written; written < conversation.messages.size(); ++written) {
            if (step.is_time_up()) return false;
            ready.new_messages += add(*step, conversation_id, conversation.messages[written]);
        }
        finish(*step, conversation_id, conversation);
        return true;
    }

    // Returns whether the message is new.
    bool add(Connection& db, const std::string& conversation_id, const SealedMessage& item) {
        db.run("INSERT OR IGNORE INTO messages(id,conversation_id,position,payload) VALUES(?1,?2,?3,?4)",
               base::text(item.message, "id"), conversation_id, item.position, Blob{item.sealed});
        if (db.changed_rows() > 0) return true;
        merge_message(db, conversation_id, item.message, result_.counts);
        return false;
    }

    // Clears the staged payload, whose space the next messages can reuse.
    void finish(Connection& db, const std::string& conversation_id, const SealedConversation& conversation) {
        db.run("INSERT OR IGNORE INTO source_records(hash,conversation_id,payload) VALUES(?1,?2,?3)",
               conversation.source_hash, conversation_id, Blob{conversation.source});
        db.run("UPDATE staged SET payload=?3 WHERE job_id=?1 AND id=?2", job_, conversation.ready.id,
               Blob{seal_payload(nullptr)});
        // A restore has replaced the contents of the workspace.
        if (db.changed_rows() == 0) throw Failure{database_failure};
    }

    void add_row_range(std::int64_t first, std::int64_t last) {
        auto& ranges = result_.message_rows;
        if (first > last) return;
        if (!ranges.empty() && ranges.back().last + 1 == first) {
            ranges.back().last = last;
        } else {
            ranges.push_back({first, last});
        }
    }

    Workspace& workspace_;
    std::string_view job_;
    Preparation& result_;
};

}  // namespace

bool merge_message(Connection& db, std::string_view conversation, const Json& message, MergeCounts& counts) {
    const std::string_view id = base::text(message, "id");
    std::optional<Json> stored;
    {
        Rows rows =
            db.query("SELECT payload FROM messages WHERE id=?1 AND conversation_id=?2", id, conversation);
        if (rows.next()) stored = open_payload(rows.text(0));
    }
    const std::string_view text = base::text(message, "text");
    if (!stored || base::text(*stored, "text") == text)
        return false;  // missing: it belongs to another conversation
    if (base::member(*stored, "role") != message["role"] || !text.starts_with(base::text(*stored, "text"))) {
        ++counts.conflicts;
        return false;
    }
    (*stored)["text"] = text;
    db.run("UPDATE messages SET payload=?2 WHERE id=?1", id, Blob{seal_payload(*stored)});
    ++counts.updated;
    return true;
}

Preparation prepare_import(Workspace& workspace, std::string_view job,
                           const std::function<void()>& check_canceled) {
    Preparation result;
    Connection reader{workspace.file(), Connection::read_only};
    Connection staged_reader{workspace.file(), Connection::read_only};
    StagedRows staged{staged_reader, job};
    Writer writer{workspace, job, result};
    for (auto conversations = staged.next(); !conversations.empty();) {
        // The next conversations are prepared while these are written.
        auto next = std::async(std::launch::async, [&] { return staged.next(); });
        for (const auto& conversation : conversations)
            remove_known_messages(reader, *conversation);
        writer.write(conversations, check_canceled);
        conversations = next.get();
    }
    return result;
}

}  // namespace store
