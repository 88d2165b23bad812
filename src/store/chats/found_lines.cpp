#include "store/chats/found_lines.h"

#include <chrono>

#include "base/text.h"
#include "store/chats/messages.h"
#include "store/chats/search_work.h"
#include "store/payloads.h"

namespace store {

namespace {

using std::chrono::steady_clock;

constexpr std::size_t most_text = 1 << 20;  // bytes per conversation, newest messages first
constexpr std::chrono::milliseconds longest{400};
constexpr std::size_t most_before = 20;  // bytes before the match: narrow lists only show a line's beginning

struct End {
    std::vector<std::string> texts;
    bool is_whole = false;
};

End read_end(Connection& reader, std::string_view conversation) {
    End end;
    Rows rows = reader.query(
        "SELECT payload,rowid FROM main.messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC",
        conversation);
    for (std::size_t size = 0; size < most_text;) {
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

// Removes Markdown signs for headings, tables, bold text and code.
std::string without_format(std::string line) {
    for (const char* const sign : {"**", "`", "|"})
        line = base::replace_all(line, sign, *sign == '|' ? " " : "");
    std::string shown;
    for (const std::string_view word : base::words(line)) {
        const bool is_sign = word.find_first_not_of('#') == word.npos || word.starts_with("---");
        if (!is_sign) shown.append(shown.empty() ? "" : " ").append(word);
    }
    return shown;
}

// Returns the part of `text` that matches `found`, a snippet of its normalized form, without Markdown signs.
std::string line_in(std::string_view text, std::string_view found) {
    std::size_t place = 0;  // offset in the normalized text
    const auto take_up_to = [&](std::size_t end) {
        const std::string_view from = text;
        while (!text.empty()) {
            std::string_view rest = text;
            base::next_character(rest);
            const std::size_t next = place + as_indexed(text.substr(0, text.size() - rest.size())).size();
            if (next > end) break;
            place = next;
            text = rest;
        }
        return from.substr(0, from.size() - text.size());
    };
    const std::size_t begin = as_indexed(text).find(found);
    const bool is_first = take_up_to(begin).empty();
    const std::string line = without_format(std::string{take_up_to(begin + found.size())});
    return (is_first ? "" : "…") + line + (text.empty() ? "" : "…");
}

// Returns the matching line of the text that fits best.
std::optional<std::string> find_line(Connection& reader, const std::string& words,
                                     const std::vector<std::string>& texts) {
    reader.run("DELETE FROM temp.found_texts");
    for (std::size_t i = 0; i < texts.size(); ++i)
        reader.run("INSERT INTO temp.found_texts(rowid,text) VALUES(?1,?2)", i, as_indexed(texts[i]));
    Rows best = reader.query(
        "SELECT rowid,snippet(found_texts,0,char(1),'','',14) FROM temp.found_texts "
        "WHERE found_texts MATCH ?1 ORDER BY rank LIMIT 1",
        words);
    if (!best.next()) return std::nullopt;
    std::string line{best.text(1)};
    const std::size_t match = line.find('\1');
    std::erase(line, '\1');
    const std::size_t space = match > most_before ? line.find(' ', match - most_before) : line.npos;
    if (space < match) line.erase(0, space + 1);
    return line_in(texts[static_cast<std::size_t>(best.integer(0))], line);
}

}  // namespace

void add_found_lines(
    Connection& reader, std::string_view query, Json& items,
    const std::function<Places(const std::vector<std::string>& conversations)>& find_places) {
    const std::string words = match_expression(query, " OR ");
    if (words.empty()) return;
    // Kept in memory: the table is small and short-lived, and encrypting it in a file would take longer than
    // the search.
    reader.script(
        "PRAGMA temp_store=MEMORY;"
        "CREATE VIRTUAL TABLE temp.found_texts USING fts5(text,tokenize='unicode61 remove_diacritics 2')");
    const auto end = steady_clock::now() + longest;
    std::vector<std::string> long_ones;
    for (Json& item : items) {
        if (steady_clock::now() > end) break;  // out of time: the remaining results are shown without lines
        const std::string id{base::text(item, "id")};
        const End read = read_end(reader, id);
        if (auto line = find_line(reader, words, read.texts))
            item["found"] = std::move(*line);
        else if (!read.is_whole)
            long_ones.push_back(id);
    }
    if (long_ones.empty()) return;
    const Places places = find_places(long_ones);
    for (Json& item : items) {
        const auto place = places.find(std::string{base::text(item, "id")});
        if (place == places.end()) continue;
        if (auto line = find_line(reader, words, read_message(reader, place->second)))
            item["found"] = std::move(*line);
    }
}

}  // namespace store
