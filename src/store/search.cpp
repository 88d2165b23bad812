#include "store/search.h"

#include <algorithm>

#include "base/text.h"
#include "store/search_work.h"

namespace store {

namespace {

constexpr std::string_view searched_members[] = {"name", "description", "role",  "personality",
                                                 "text", "prompt",      "output"};

void insert(Connection& db, std::string_view kind, std::string_view id, std::string_view text, bool keep) {
    if (keep) {
        db.run("INSERT INTO temp.search_entries(id,kind,text) VALUES(?1,?2,?3)", id, kind, text);
    } else {
        db.run("INSERT INTO temp.search_entries(id,kind) VALUES(?1,?2)", id, kind);
    }
    db.run("INSERT INTO temp.search_words(rowid,text) VALUES(last_insert_rowid(),?1)", text);
}

std::string match_expression(std::string_view query) {
    constexpr std::size_t most_words = 15;
    std::vector<std::string_view> words = base::words(query);
    words.resize(std::min(words.size(), most_words));
    const auto has_letters = [](std::string_view word) {
        while (!word.empty()) {
            if (base::is_alphanumeric(base::next_character(word))) return true;
        }
        return false;
    };
    // "Research & Development": the sign alone is in no text. Where nothing else is asked for, nothing is
    // found.
    if (std::ranges::any_of(words, has_letters))
        std::erase_if(words, [&](std::string_view word) { return !has_letters(word); });
    std::string expression;
    for (const std::string_view word : words) {
        if (!expression.empty()) expression += " AND ";
        expression += '"' + base::replace_all(std::string{word}, "\"", "") + "\"*";
    }
    return expression;
}

}  // namespace

// The index keeps no copy of the texts. To take an entry out, its text is needed again, so replaceable
// entries keep theirs. A message's words stay until the index is built anew; only its entry loses the id.
void open_search_index(Connection& db) {
    db.script(
        "CREATE VIRTUAL TABLE temp.search_words USING fts5(text,content='',"
        "tokenize='unicode61 remove_diacritics 2');"
        "CREATE TABLE temp.search_entries(row INTEGER PRIMARY KEY,id TEXT,kind TEXT,text TEXT);"
        "CREATE INDEX temp.search_entry_ids ON search_entries(id);");
}

void index_text(Connection& db, std::string_view kind, std::string_view id, std::string_view text) {
    {
        Rows same =
            db.query("SELECT 1 FROM temp.search_entries WHERE id=?1 AND kind=?2 AND text=?3", id, kind, text);
        if (same.next()) return;
    }
    forget_text(db, kind, id);
    insert(db, kind, id, text, true);
}

void index_text_if_missing(Connection& db, std::string_view kind, std::string_view id,
                           std::string_view text) {
    {
        Rows present = db.query("SELECT 1 FROM temp.search_entries WHERE id=?1 AND kind=?2", id, kind);
        if (present.next()) return;
    }
    insert(db, kind, id, text, true);
}

void forget_text(Connection& db, std::string_view kind, std::string_view id) {
    db.run(
        "INSERT INTO temp.search_words(search_words,rowid,text) "
        "SELECT 'delete',row,text FROM temp.search_entries WHERE id=?1 AND kind=?2",
        id, kind);
    db.run("DELETE FROM temp.search_entries WHERE id=?1 AND kind=?2", id, kind);
}

void index_message(Connection& db, std::string_view conversation, std::string_view text) {
    insert(db, "message", conversation, text, false);
}

void forget_conversation_text(Connection& db, std::string_view conversation) {
    forget_text(db, "conversation", conversation);
    db.run("UPDATE temp.search_entries SET id=NULL WHERE id=?1 AND kind='message'", conversation);
}

bool is_searched(Table table) {
    return table == Table::tasks || table == Table::agents || table == Table::memory ||
           table == Table::projects;
}

std::string searchable_text(const std::function<std::string_view(std::string_view member)>& text_of) {
    std::string words;
    for (const std::string_view name : searched_members) {
        const std::string_view text = text_of(name);
        if (text.empty()) continue;
        if (!words.empty()) words += ' ';
        words += text;
    }
    return words;
}

void index_record(Connection& db, Table table, const Json& record) {
    const std::string kind = name_of(table);
    index_text(db, kind, kind + ':' + std::string{base::text(record, "id")},
               searchable_text([&](std::string_view member) { return base::text(record, member); }));
}

std::optional<std::vector<std::string>> find_text(Connection& db, std::string_view query) {
    const std::string expression = match_expression(query);
    if (expression.empty()) return std::nullopt;
    std::vector<std::string> ids;
    Rows rows = db.query(
        "SELECT DISTINCT id FROM temp.search_words w CROSS JOIN temp.search_entries e ON e.row=w.rowid "
        "WHERE w.search_words MATCH ?1 AND id IS NOT NULL LIMIT 20000",
        expression);
    while (rows.next())
        ids.push_back(rows.text_copy(0));
    return ids;
}

IndexState index_state(Connection& db) {
    const IndexWork& work = db.derived<IndexWork>();
    if (!work.parts.empty()) return IndexState::building;
    return work.is_incomplete ? IndexState::failed : IndexState::complete;
}

void index_messages_later(Connection& db, std::int64_t first_row, std::int64_t last_row) {
    if (first_row > last_row) return;
    db.derived<IndexWork>().parts.push_back({IndexPart::messages, first_row - 1, last_row});
    db.search_wanted();
}

void index_all_later(Connection& db) {
    db.script("DROP TABLE IF EXISTS temp.search_words; DROP TABLE IF EXISTS temp.search_entries;");
    open_search_index(db);
    db.derived<IndexWork>() = {};
    db.search_wanted();
}

}  // namespace store
