#include "store/chats/found_lines.h"

#include <chrono>

#include "base/text.h"
#include "store/chats/search_work.h"
#include "store/payloads.h"

namespace store {

namespace {

using std::chrono::steady_clock;

constexpr std::size_t most_text = 1 << 20;  // of one conversation, its newest messages first
constexpr std::chrono::milliseconds longest{400};

std::vector<std::string> gather_texts(Connection& reader, std::string_view conversation) {
    reader.run("DELETE FROM temp.found_texts");
    std::vector<std::string> texts;
    std::size_t size = 0;
    Rows rows = reader.query(
        "SELECT payload FROM main.messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC",
        conversation);
    while (size < most_text && rows.next()) {
        const Json message = open_payload(rows.text(0));
        const std::string& text = texts.emplace_back(base::text(message, "text"));
        reader.run("INSERT INTO temp.found_texts(rowid,text) VALUES(?1,?2)", texts.size(), as_indexed(text));
        size += text.size();
    }
    return texts;
}

// The place that was found, in the letters of the text itself.
std::string line_in(std::string_view text, std::string_view found) {
    std::size_t place = 0;  // in what the index has of the text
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
    const std::string line = base::collapse(take_up_to(begin + found.size()));
    return (is_first ? "" : "…") + line + (text.empty() ? "" : "…");
}

}  // namespace

void add_found_lines(Connection& reader, std::string_view query, Json& items) {
    const std::string words = match_expression(query, " OR ");
    if (words.empty()) return;
    // It is small and soon gone. To hide it in a file would take longer than all the rest.
    reader.script(
        "PRAGMA temp_store=MEMORY;"
        "CREATE VIRTUAL TABLE temp.found_texts USING fts5(text,tokenize='unicode61 remove_diacritics 2')");
    const auto end = steady_clock::now() + longest;
    for (Json& item : items) {
        if (steady_clock::now() > end) return;  // the list matters more than what stands below its titles
        const std::vector<std::string> texts = gather_texts(reader, base::text(item, "id"));
        Rows best = reader.query(
            "SELECT rowid,snippet(found_texts,0,'','','',14) FROM temp.found_texts WHERE found_texts MATCH "
            "?1 ORDER BY rank LIMIT 1",
            words);
        if (best.next())
            item["found"] = line_in(texts[static_cast<std::size_t>(best.integer(0)) - 1], best.text(1));
    }
}

}  // namespace store
