#include "store/chats/searchable_texts.h"

#include "base/failure.h"
#include "base/ids.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/quick_record.h"

namespace store {

namespace {

struct Source {
    const char* select;  // rowid, id, payload and second payload, ?3 bytes of each
    void (*read)(const Rows& row, SearchableText& text);
};

void read_conversation(const Rows& row, SearchableText& text) {
    const Json organization = row.is_null(3) ? *default_organization() : open_payload(row.text(3));
    text.kind = "conversation";
    text.id = row.text(1);
    text.text = searchable_text(open_payload(row.text(2)), organization);
}

void read_message(const Rows& row, SearchableText& text) {
    text.kind = "message";
    text.id = row.text(1);
    text.text = QuickRecord{row.text(2)}.text("text");
}

template <Table table>
void read_record(const Rows& row, SearchableText& text) {
    const QuickRecord record{row.text(2)};
    text.kind = name_of(table);
    text.id = text.kind + ':' + row.text_copy(1);
    text.text = searchable_text([&](std::string_view member) { return record.text(member); });
}

const Source& source_of(IndexPart::Source source) {
    static constexpr Source sources[] = {
        {"SELECT c.rowid,c.id,substr(c.payload,1,?3),substr(o.payload,1,?3) FROM conversations c LEFT JOIN "
         "organization o ON o.conversation_id=c.id WHERE c.rowid<?1 AND c.rowid>=?2 ORDER BY c.rowid DESC",
         read_conversation},
        {"SELECT rowid,id,substr(payload,1,?3),NULL FROM agents WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid "
         "DESC",
         read_record<Table::agents>},
        {"SELECT rowid,id,substr(payload,1,?3),NULL FROM projects WHERE rowid<?1 AND rowid>=?2 ORDER BY "
         "rowid DESC",
         read_record<Table::projects>},
        {"SELECT rowid,id,substr(payload,1,?3),NULL FROM memory WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid "
         "DESC",
         read_record<Table::memory>},
        // Skips messages of a running import, which precede their conversations.
        {"SELECT rowid,conversation_id,substr(payload,1,?3),NULL FROM messages WHERE rowid<?1 AND rowid>=?2 "
         "AND EXISTS(SELECT 1 FROM conversations WHERE id=conversation_id) ORDER BY rowid DESC",
         read_message},
        {"SELECT rowid,id,substr(payload,1,?3),NULL FROM tasks WHERE rowid<?1 AND rowid>=?2 ORDER BY rowid "
         "DESC",
         read_record<Table::tasks>},
    };
    return sources[source];
}

std::int64_t digest_of(const Rows& row) {
    const std::string_view id = row.text(1);
    const std::uint64_t digests[] = {base::quick_hash(id), payload_digest(row.text(2)),
                                     row.is_null(3) ? 0 : payload_digest(row.text(3))};
    return static_cast<std::int64_t>(
        base::quick_hash({reinterpret_cast<const char*>(digests), sizeof digests}));
}

}  // namespace

SearchableTexts read_texts(Connection& reader, const IndexPart& part) {
    static constexpr const char* names[] = {"conversations", "agents",   "projects",
                                            "memory",        "messages", "tasks"};
    constexpr std::size_t max_rows = 1000;
    constexpr std::size_t max_bytes = 4 << 20;
    constexpr std::int64_t whole = std::numeric_limits<int>::max();
    const Source& source = source_of(part.source);
    SearchableTexts found;
    std::size_t bytes = 0;
    Rows rows = reader.query(source.select, part.before, part.first, whole);
    for (std::size_t count = 0; count < max_rows && bytes < max_bytes; ++count) {
        if (!rows.next()) {
            found.is_end = true;
            break;
        }
        found.last_row = rows.integer(0);
        bytes += rows.text(2).size();
        try {
            SearchableText text{.source = part.source, .row = rows.integer(0), .digest = digest_of(rows)};
            source.read(rows, text);
            found.texts.push_back(std::move(text));
        } catch (const Failure&) {
            const bool is_message = part.source == IndexPart::messages;  // column 1 is the conversation's id
            found.unreadable.push_back({names[part.source],  // skipped, the others are still indexed
                                        is_message ? std::to_string(found.last_row) : rows.text_copy(1)});
        }
    }
    return found;
}

void index(Connection& db, const SearchableText& text) {
    if (text.source == IndexPart::messages) {
        index_message(db, text.id, text.text, text.row);
    } else {
        index_text_if_missing(db, text.kind, text.id, text.text);
    }
}

bool still_exists(Connection& workspace, const SearchableText& text) {
    if (text.source == IndexPart::messages) return conversation_exists(workspace, text.id);
    const std::string table = text.source == IndexPart::conversations ? "conversations" : text.kind;
    return workspace.query("SELECT 1 FROM main." + table + " WHERE rowid=?1", text.row).next();
}

void scan_rows(Connection& reader, IndexPart::Source source, const std::stop_token& stop,
               const std::function<void(std::int64_t row, std::int64_t digest)>& visit) {
    constexpr std::int64_t beginning = sizeof(std::uint64_t);  // see payload_digest()
    const IndexPart all{source};
    Rows rows = reader.query(source_of(source).select, all.before, all.first, beginning);
    while (!stop.stop_requested() && rows.next())
        visit(rows.integer(0), digest_of(rows));
}

}  // namespace store
