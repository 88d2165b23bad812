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

void gather_texts(Connection& reader, std::string_view conversation) {
    reader.run("DELETE FROM temp.found_texts");
    std::size_t size = 0;
    Rows rows = reader.query(
        "SELECT payload FROM main.messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC",
        conversation);
    while (size < most_text && rows.next()) {
        const Json message = open_payload(rows.text(0));
        const std::string_view text = base::text(message, "text");
        reader.run("INSERT INTO temp.found_texts(text) VALUES(?1)", with_gaps(text));
        size += text.size();
    }
}

}  // namespace

void add_found_lines(Connection& reader, std::string_view query, Json& items) {
    const std::string words = match_expression(query, " OR ");
    if (words.empty()) return;
    reader.script(
        "CREATE VIRTUAL TABLE temp.found_texts USING fts5(text,tokenize='unicode61 remove_diacritics 2')");
    const auto end = steady_clock::now() + longest;
    for (Json& item : items) {
        if (steady_clock::now() > end) return;  // the list matters more than what stands below its titles
        gather_texts(reader, base::text(item, "id"));
        Rows best = reader.query(
            "SELECT snippet(found_texts,0,'','','…',14) FROM temp.found_texts WHERE found_texts MATCH ?1 "
            "ORDER BY rank LIMIT 1",
            words);
        if (best.next()) item["found"] = base::collapse(best.text(0));
    }
}

}  // namespace store
