#include "store/chats/snippets.h"

#include <chrono>

#include "base/text.h"
#include "store/chats/messages.h"
#include "store/chats/search_internals.h"
#include "store/payloads.h"

namespace store {

namespace {

using std::chrono::steady_clock;

constexpr std::size_t max_searched_bytes = 1 << 20;  // bytes per conversation, newest messages first
constexpr std::chrono::milliseconds time_limit{400};
constexpr std::size_t max_bytes_before =
    20;  // bytes before the match: narrow lists only show a line's beginning

struct ConversationEnd {
    std::vector<std::string> texts;
    bool is_whole = false;
};

ConversationEnd read_end(Connection& reader, std::string_view conversation) {
    ConversationEnd end;
    Rows rows = reader.query(
        "SELECT payload,rowid FROM main.messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC",
        conversation);
    for (std::size_t size = 0; size < max_searched_bytes;) {
        end.is_whole = !rows.next();
        if (end.is_whole) break;
        size +=
            end.texts.emplace_back(base::text(open_message(reader, rows.text(0), rows.integer(1)), "text"))
                .size();
    }
    return end;
}

std::vector<std::string> read_message(Connection& reader, std::int64_t row) {
    Rows rows = reader.query("SELECT payload FROM main.messages WHERE rowid=?1", row);
    if (!rows.next()) return {};
    return {std::string{base::text(open_message(reader, rows.text(0), row), "text")}};
}

// Removes Markdown markers for headings, tables, bold text and code.
std::string strip_markdown(std::string line) {
    for (const char* const marker : {"**", "`", "|"})
        line = base::replace_all(line, marker, *marker == '|' ? " " : "");
    std::string shown;
    for (const std::string_view word : base::words(line)) {
        const bool is_marker = word.find_first_not_of('#') == word.npos || word.starts_with("---");
        if (!is_marker) shown.append(shown.empty() ? "" : " ").append(word);
    }
    return shown;
}

// Returns the part of `text` that matches `found`, a snippet of its normalized form, without Markdown
// markers.
std::string original_line(std::string_view text, std::string_view found) {
    std::size_t offset = 0;  // in the normalized text
    const auto consume_until = [&](std::size_t end) {
        const std::string_view from = text;
        while (!text.empty()) {
            std::string_view rest = text;
            base::next_character(rest);
            const std::size_t next =
                offset + normalize_for_index(text.substr(0, text.size() - rest.size())).size();
            if (next > end) break;
            offset = next;
            text = rest;
        }
        return from.substr(0, from.size() - text.size());
    };
    const std::size_t begin = normalize_for_index(text).find(found);
    const bool is_first = consume_until(begin).empty();
    const std::string line = strip_markdown(std::string{consume_until(begin + found.size())});
    return (is_first ? "" : "…") + line + (text.empty() ? "" : "…");
}

// Returns the matching line of the text that fits best.
std::optional<std::string> find_line(Connection& reader, const std::string& words,
                                     const std::vector<std::string>& texts) {
    reader.run("DELETE FROM temp.found_texts");
    for (std::size_t i = 0; i < texts.size(); ++i)
        reader.run("INSERT INTO temp.found_texts(rowid,text) VALUES(?1,?2)", i,
                   normalize_for_index(texts[i]));
    Rows best = reader.query(
        "SELECT rowid,snippet(found_texts,0,char(1),'','',14) FROM temp.found_texts "
        "WHERE found_texts MATCH ?1 ORDER BY rank LIMIT 1",
        words);
    if (!best.next()) return std::nullopt;
    std::string line{best.text(1)};
    const std::size_t match = line.find('\1');
    std::erase(line, '\1');
    const std::size_t space = match > max_bytes_before ? line.find(' ', match - max_bytes_before) : line.npos;
    if (space < match) line.erase(0, space + 1);
    return original_line(texts[static_cast<std::size_t>(best.integer(0))], line);
}

}  // namespace

void add_snippets(
    Connection& reader, std::string_view query, Json& items,
    const std::function<MessageRows(const std::vector<std::string>& conversations)>& find_matching_rows) {
    const std::string words = match_expression(query, " OR ");
    if (words.empty()) return;
    // Kept in memory: the table is small and short-lived, and encrypting it in a file would take longer than
    // the search.
    reader.run_script(
        "PRAGMA temp_store=MEMORY;"
        "CREATE VIRTUAL TABLE temp.found_texts USING fts5(text,tokenize='unicode61 remove_diacritics 2')");
    const auto end = steady_clock::now() + time_limit;
    std::vector<std::string> long_conversations;
    for (Json& item : items) {
        if (steady_clock::now() > end) break;  // out of time: the remaining results are shown without lines
        const std::string id{base::text(item, "id")};
        const ConversationEnd read = read_end(reader, id);
        if (auto line = find_line(reader, words, read.texts))
            item["found"] = std::move(*line);
        else if (!read.is_whole)
            long_conversations.push_back(id);
    }
    if (long_conversations.empty()) return;
    const MessageRows message_rows = find_matching_rows(long_conversations);
    for (Json& item : items) {
        const auto found = message_rows.find(std::string{base::text(item, "id")});
        if (found == message_rows.end()) continue;
        if (auto line = find_line(reader, words, read_message(reader, found->second)))
            item["found"] = std::move(*line);
    }
}

}  // namespace store
