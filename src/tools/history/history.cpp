#include "tools/history/history.h"

#include <cmath>

#include "base/failure.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/payloads.h"
#include "store/private_answers.h"
#include "tools/server.h"

namespace history {

namespace {

constexpr std::size_t page_size = 40;
constexpr std::size_t max_text_characters = 4'000;  // characters per message

Json shown_message(const Json& message) {
    const std::string_view text = store::is_private(base::member(message, "metadata"))
                                      ? store::private_answer_placeholder
                                      : base::text(message, "text");
    return {{"date", day_of(in_seconds(base::json_seconds(base::member(message, "timestamp"))))},
            {"role", base::member(message, "role")},
            {"text", base::first_characters(text, max_text_characters)}};
}

tools::Tool search_tool(ConnectionPool& connections, const Scope& scope) {
    const auto text = [](const char* description) {
        return Json{{"type", "string"}, {"description", description}};
    };
    const Json properties = {
        {"query", text("Words to look for; empty lists conversations in the date range")},
        {"from", text("First day, YYYY-MM-DD")},
        {"to", text("Last day, YYYY-MM-DD")},
        {"limit", {{"type", "integer"}, {"minimum", 1}, {"maximum", 20}}}};
    return {
        .descriptor = tools::describe(
            "search_history",
            "Search the user's earlier conversations (imported Claude Code / Codex / ChatGPT / Claude chats "
            "and Tavrel chats). Use it whenever the user refers to earlier work, e.g. 'what did we solve "
            "two weeks ago'. Dates are YYYY-MM-DD; today's date is in your context.",
            properties),
        .run = [&](const Json& arguments) { return search(connections, scope, arguments); }};
}

tools::Tool reading_tool(ConnectionPool& connections, const Scope& scope) {
    const Json properties = {{"id", {{"type", "string"}}}, {"offset", {{"type", "integer"}, {"minimum", 0}}}};
    return {.descriptor =
                tools::describe("read_conversation",
                                "Read one earlier conversation found with search_history, 40 messages per "
                                "page.",
                                properties, Json::array({"id"})),
            .run =
                [&](const Json& arguments) {
                    return connections.with_one(
                        [&](store::Connection& db) { return read_conversation(db, scope, arguments); });
                },
            .is_long = true};
}

}  // namespace

std::unique_ptr<store::Connection> ConnectionPool::acquire() {
    {
        const std::lock_guard lock{mutex_};
        if (!idle_.empty()) {
            auto connection = std::move(idle_.back());
            idle_.pop_back();
            return connection;
        }
    }
    return std::make_unique<store::Connection>(file_, store::Connection::read_only);
}

void ConnectionPool::release(std::unique_ptr<store::Connection> connection) {
    const std::lock_guard lock{mutex_};
    idle_.push_back(std::move(connection));
}

// Returns nullopt also for an unreadable conversation, because its record tells whether agents may see it.
std::optional<Conversation> find_visible(store::Connection& db, const Scope& scope, std::string_view id) try {
    store::Rows rows = db.query(
        "SELECT c.payload,o.payload FROM conversations c LEFT JOIN organization o ON o.conversation_id=c.id "
        "WHERE c.id=?1",
        id);
    if (!rows.next()) return std::nullopt;
    Conversation found{.header = nullptr,
                       .organization = rows.is_null(1) ? Json::object() : store::open_payload(rows.text(1))};
    if (base::flag(found.organization, "archived")) return std::nullopt;
    if (scope.project != "*" && base::text(found.organization, "projectId") != scope.project)
        return std::nullopt;
    found.header = store::open_payload(rows.text(0));
    if (store::is_hidden(found.header)) return std::nullopt;
    return found;
} catch (const Failure&) {
    return std::nullopt;
}

std::string read_conversation(store::Connection& db, const Scope& scope, const Json& arguments) {
    const Json& id = base::member(arguments, "id");
    if (!id.is_string()) throw Failure{"Give the conversation id from search_history"};
    const auto& conversation = id.get_ref<const std::string&>();
    const auto found = find_visible(db, scope, conversation);
    if (!found) throw Failure{"That conversation is not in the history you can see."};

    const Json& offset = base::member(arguments, "offset");
    const std::size_t total = store::count_messages(db, conversation);
    const std::size_t begin =
        std::min<std::size_t>(offset.is_number_unsigned() ? offset.get<std::size_t>() : 0, total);
    Json messages = Json::array();
    store::Rows rows = db.query(
        "SELECT payload,rowid FROM messages WHERE conversation_id=?1 ORDER BY position,id LIMIT ?2 OFFSET ?3",
        conversation, std::min(page_size, total - begin), begin);
    std::size_t end = begin;
    for (; rows.next(); ++end) {
        const Json message = store::open_message(db, rows.text(0), rows.integer(1));
        if (!message.is_null()) messages.push_back(shown_message(message));
    }
    const std::string range = messages.empty() ? "0" : std::to_string(begin + 1) + "–" + std::to_string(end);
    return Json{{"title", base::member(found->header, "title")},
                {"shown", range + " of " + std::to_string(total)},
                {"nextOffset", end < total ? Json(end) : Json()},
                {"messages", std::move(messages)}}
        .dump(2, ' ', false, Json::error_handler_t::replace);
}

double in_seconds(double time) {
    return time > 1e11 ? time / 1000 : time;
}

std::string day_of(double seconds) {
    constexpr double year_10000 = 253'402'300'800;
    if (!(std::abs(seconds) < year_10000)) return "unknown date";
    return base::local_date(static_cast<std::int64_t>(seconds));
}

void serve(const std::filesystem::path& workspace, const Scope& scope) {
    ConnectionPool connections{workspace};
    tools::serve(tools::history_server, {search_tool(connections, scope), reading_tool(connections, scope)});
}

}  // namespace history
