#include "store/chats/search_indexer.h"

#include <chrono>

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/search_work.h"
#include "store/quick_record.h"

namespace store {

namespace {

using Clock = std::chrono::steady_clock;
// The lock is held a little longer: SQLite writes the words of a step at its end.
constexpr auto longest_step = std::chrono::milliseconds{2};

struct Entry {
    std::string kind;
    std::string id;
    std::string text;
    std::int64_t row = 0;  // of a message
};

struct Batch {
    std::vector<Entry> entries;
    std::int64_t last_row = 0;
    bool is_end = false;
    bool has_unreadable = false;
};

struct Source {
    const char* select;  // rowid, id, payload and whatever the reader needs
    Entry (*read)(const Rows& row);
};

Entry read_conversation(const Rows& row) {
    const Json organization = row.is_null(3) ? *no_organization() : open_payload(row.text(3));
    return {"conversation", row.text_copy(1), searchable_text(open_payload(row.text(2)), organization)};
}

Entry read_message(const Rows& row) {
    return {"message", row.text_copy(1), std::string{QuickRecord{row.text(2)}.text("text")}, row.integer(0)};
}

template <Table table>
Entry read_record(const Rows& row) {
    const QuickRecord record{row.text(2)};
    return {name_of(table), name_of(table) + (":" + row.text_copy(1)),
            searchable_text([&](std::string_view member) { return record.text(member); })};
}

const Source& source_of(IndexPart::Source source) {
    static constexpr Source sources[] = {
        {"SELECT c.rowid,c.id,c.payload,o.payload FROM conversations c LEFT JOIN organization o ON "
         "o.conversation_id=c.id WHERE c.rowid<?1 AND c.rowid>=?2 ORDER BY c.rowid DESC",
         read_conversation},
        // An import writes messages before their conversations.
        {"SELECT rowid,conversation_id,payload FROM messages WHERE rowid<?1 AND rowid>=?2 AND "
         "EXISTS(SELECT 1 FROM conversations WHERE id=conversation_id) ORDER BY rowid DESC",
         read_message},
        {"SELECT rowid,id,payload FROM agents WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid DESC",
         read_record<Table::agents>},
        {"SELECT rowid,id,payload FROM projects WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid DESC",
         read_record<Table::projects>},
        {"SELECT rowid,id,payload FROM memory WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid DESC",
         read_record<Table::memory>},
        {"SELECT rowid,id,payload FROM tasks WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid DESC",
         read_record<Table::tasks>},
    };
    return sources[source];
}

Batch read_batch(Connection& reader, const IndexPart& part) {
    constexpr std::size_t most_rows = 1000;
    constexpr std::size_t most_bytes = 4 << 20;
    const Source& source = source_of(part.source);
    Batch batch;
    std::size_t bytes = 0;
    Rows rows = reader.query(source.select, part.before, part.first);
    for (std::size_t count = 0; count < most_rows && bytes < most_bytes; ++count) {
        if (!rows.next()) {
            batch.is_end = true;
            break;
        }
        batch.last_row = rows.integer(0);
        bytes += rows.text(2).size();
        try {
            batch.entries.push_back(source.read(rows));
        } catch (const Failure&) {
            batch.has_unreadable = true;  // the others can still be found
        }
    }
    return batch;
}

}  // namespace

SearchIndexer::SearchIndexer(Workspace& workspace) : workspace_(workspace) {
    workspace.lock()->search_wanted =
        background_.when_asked([this](const std::stop_token& stop) { work(stop); });
}

void SearchIndexer::work(const std::stop_token& stop) {
    try {
        const auto reader = open_read_only(workspace_.file());
        while (index_next(stop, *reader)) {
        }
        while (!stop.stop_requested() && tidy_index(*workspace_.lock())) {
        }
    } catch (const Failure&) {
        note_stop();
    }
}

void SearchIndexer::note_stop() {
    try {
        workspace_.lock()->derived<IndexWork>().has_stopped = true;
    } catch (const Failure&) {
        // Then nobody gets the workspace, and nobody searches.
    }
}

bool SearchIndexer::index_next(const std::stop_token& stop, Connection& reader) {
    IndexPart part;
    std::uint64_t number = 0;
    {
        auto db = workspace_.lock();
        const IndexWork& work = db->derived<IndexWork>();
        if (work.parts.empty()) return false;
        part = work.parts.front();
        number = work.number;
    }
    const Batch batch = read_batch(reader, part);
    for (std::size_t next = 0; next < batch.entries.size();) {
        if (stop.stop_requested()) return false;
        auto db = workspace_.lock();
        if (db->derived<IndexWork>().number != number) return true;  // the contents were replaced
        const auto end = Clock::now() + longest_step;
        Savepoint savepoint{*db, "index_step", Savepoint::memory};
        do {
            const Entry& entry = batch.entries[next++];
            if (part.source == IndexPart::messages) {
                index_message(*db, entry.id, entry.text, entry.row);
            } else {
                index_text_if_missing(*db, entry.kind, entry.id, entry.text);
            }
        } while (next < batch.entries.size() && Clock::now() < end);
        savepoint.release();
    }
    auto db = workspace_.lock();
    IndexWork& work = db->derived<IndexWork>();
    if (work.number != number) return true;
    work.has_stopped = false;
    work.is_incomplete |= batch.has_unreadable;
    if (batch.is_end) {
        work.parts.pop_front();
    } else {
        work.parts.front().before = batch.last_row;
    }
    return !stop.stop_requested();
}

}  // namespace store
