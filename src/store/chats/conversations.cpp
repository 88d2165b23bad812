#include "store/chats/conversations.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/records.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

struct ConversationList {
    std::shared_ptr<const RowList<Conversation>> items;
    ReadableConversations readable;   // `items` without the unreadable ones
    std::uint64_t conversations = 0;  // table versions that the list reflects
    std::uint64_t organizations = 0;
};

// Returns the time in seconds since 1970, in whatever format the chat or the import wrote it.
double conversation_time(const Json& header) {
    const Json& time = base::member(header, "timestamp");
    const double seconds = base::json_seconds(time);
    return time.is_number() && seconds > 1e11 ? seconds / 1000
                                              : seconds;  // milliseconds, as some exports write
}

// Returns the default organization if the stored one can't be read, so that the chat still appears in lists.
Record read_organization(Connection& db, std::string_view conversation, std::string_view sealed) {
    try {
        return db.payloads.open("organization", conversation, sealed);
    } catch (const Failure&) {
        mark_unreadable(db, {"conversations", std::string{conversation}});
        return default_organization();
    }
}

std::shared_ptr<const Conversation> open_row(Connection& db, const Rows& rows) {
    const std::string_view id = rows.text(1);
    const Record header = db.payloads.open("conversations", id, rows.text(4));
    const Record organization =
        rows.is_null(5) ? default_organization() : read_organization(db, id, rows.text(5));
    return std::make_shared<const Conversation>(Conversation{
        .row = rows.integer(0),
        .id = std::string{id},
        .account = rows.text_copy(2),
        .provider = rows.text_copy(3),
        .header = header,
        .organization = organization,
        .time = conversation_time(*header),
        .is_hidden = is_hidden(*header),
        .is_archived = base::flag(*organization, "archived"),
        .is_pinned = base::flag(*organization, "pinned"),
    });
}

std::shared_ptr<const Conversation> read_row(Connection& db, const Rows& rows) {
    try {
        return open_row(db, rows);
    } catch (const Failure& failure) {
        mark_unreadable(db, {"conversations", rows.text_copy(1)});
        Conversation unreadable{.row = rows.integer(0), .id = rows.text_copy(1), .problem = failure.what()};
        return std::make_shared<const Conversation>(std::move(unreadable));
    }
}

RowList<Conversation> read_rows(Connection& db, std::int64_t first, std::int64_t last) {
    RowList<Conversation> items;
    Rows rows = db.query(
        "SELECT c.rowid,c.id,c.account_id,c.provider,c.payload,o.payload FROM conversations c "
        "LEFT JOIN organization o ON o.conversation_id=c.id WHERE c.rowid BETWEEN ?1 AND ?2 ORDER BY c.rowid",
        first, last);
    while (rows.next())
        items.push_back(read_row(db, rows));
    return items;
}

// Returns the rows of conversations whose header or organization was written since `list` was built, nullopt
// if unknown.
ChangedRows changed_rows(Connection& db, const ConversationList& list) {
    if (!list.items) return std::nullopt;
    auto changed = db.rows_written_since("conversations", list.conversations);
    const auto organized = db.rows_written_since("organization", list.organizations);
    if (!changed || !organized) return std::nullopt;
    for (const std::int64_t row : *organized) {
        Rows rows = db.query(
            "SELECT c.rowid FROM organization o JOIN conversations c ON c.id=o.conversation_id WHERE "
            "o.rowid=?1",
            row);
        if (rows.next()) changed->push_back(rows.integer(0));
    }
    return changed;
}

ReadableConversations without_unreadable(const std::shared_ptr<const RowList<Conversation>>& all) {
    const auto is_unreadable = [](const auto& conversation) { return !conversation->problem.empty(); };
    if (std::ranges::none_of(*all, is_unreadable)) return {all};
    RowList<Conversation> readable = *all;
    const std::size_t left_out = std::erase_if(readable, is_unreadable);
    return {std::make_shared<const RowList<Conversation>>(std::move(readable)), left_out};
}

const ConversationList& current_list(Connection& db) {
    auto& list = db.cached<ConversationList>();
    const std::uint64_t conversations = db.version("conversations");
    const std::uint64_t organizations = db.version("organization");
    if (list.items && list.conversations == conversations && list.organizations == organizations) return list;

    const auto read = [&](std::int64_t first, std::int64_t last) { return read_rows(db, first, last); };
    const auto items = update_row_list(list.items, changed_rows(db, list), read);
    list = {items, without_unreadable(items), conversations, organizations};
    return list;
}

Record load_header_strict(Connection& db, std::string_view id) {
    Rows rows = db.query("SELECT payload FROM conversations WHERE id=?1", id);
    return rows.next() ? db.payloads.open("conversations", id, rows.text(0)) : nullptr;
}

}  // namespace

ReadableConversations readable_conversations(Connection& db) {
    return current_list(db).readable;
}

Record load_header(Connection& db, std::string_view id) {
    try {
        return load_header_strict(db, id);
    } catch (const Failure&) {
        mark_unreadable(db, {"conversations", std::string{id}});
        return nullptr;
    }
}

Record load_agent_chat_header(Connection& db, std::string_view id, std::string_view agent) {
    const Record header = load_header(db, id);
    if (!header || is_hidden(*header) || !base::text_equals(*header, "type", "native")) return nullptr;
    return base::text_equals(*header, "agentId", agent) ? header : nullptr;
}

void save_header(Connection& db, const Json& header) {
    db.run("UPDATE main.conversations SET payload=?2 WHERE id=?1", base::text(header, "id"),
           Blob{seal_payload(header)});
}

bool conversation_exists(Connection& db, std::string_view id) {
    return db.query("SELECT 1 FROM conversations WHERE id=?1", id).next();
}

Json load_conversation(Connection& db, std::string_view id) {
    const Record header = load_header_strict(db, id);
    if (!header) throw Failure{database_failure};
    return {{"header", *header}, {"organization", *load_organization_strict(db, id)}};
}

std::string create_conversation(Connection& db, std::string_view account, std::string_view project,
                                std::string_view agent, std::string id) {
    const Record chosen = load_record_strict(db, Table::accounts, account);
    if (!chosen) throw Failure{"Account not found"};
    if (!project.empty() && !has_record(db, Table::projects, project)) throw Failure{"Unknown project"};

    if (id.empty()) id = base::new_uuid();
    const Json header{{"id", id},
                      {"title", "New conversation"},
                      {"accountId", account},
                      {"provider", base::member(*chosen, "provider")},
                      {"agentId", agent},
                      {"timestamp", base::now_seconds()},
                      {"type", "native"}};
    Json organization = *load_organization(db, id);
    organization["projectId"] = project;

    Savepoint savepoint{db, "create_conversation"};
    db.run("INSERT INTO conversations(id,account_id,provider,payload) VALUES(?1,?2,?3,?4)", id, account,
           base::text(*chosen, "provider", "unknown"), Blob{seal_payload(header)});
    save_organization(db, id, organization);
    savepoint.release();
    return id;
}

std::string searchable_text(const Json& header, const Json& organization) {
    std::string text{base::text(header, "title")};
    text.append(1, ' ').append(base::text(organization, "title"));
    return text + ' ' + base::serialize_json(base::member(organization, "tags"));
}

void index_conversation(Connection& db, std::string_view id) {
    const Record header = load_header(db, id);
    if (header) index_text(db, "conversation", id, searchable_text(*header, *load_organization(db, id)));
}

std::string_view shown_title(const Json& header, const Json& organization, std::string_view fallback) {
    const std::string_view own = base::text(organization, "title");
    return base::trim(own).empty() ? base::text(header, "title", fallback) : own;
}

bool is_hidden(const Json& header) {
    return base::flag(header, "teamInternal") || base::text(header, "title").starts_with("You are the lead");
}

}  // namespace store
