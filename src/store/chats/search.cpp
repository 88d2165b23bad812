#include "store/chats/search.h"

#include <algorithm>
#include <unordered_set>

#include "base/accents.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/chats/search_work.h"

namespace store {

namespace {

constexpr std::string_view searched_members[] = {"name", "description", "role",  "personality",
                                                 "text", "prompt",      "output"};

// Scripts without spaces between words. Each of their characters is indexed as a word, so that a search
// matches anywhere in a sentence.
bool is_written_without_gaps(char32_t c) {
    static constexpr std::pair<char32_t, char32_t> scripts[] = {
        {0x0E00, 0x0EFF},                      // Thai, Lao
        {0x1000, 0x109F},                      // Burmese
        {0x1780, 0x17FF},                      // Khmer
        {0x3040, 0x30FF},   {0xFF66, 0xFF9F},  // Japanese
        {0x3400, 0x9FFF},   {0xF900, 0xFAFF},  // Chinese
        {0x20000, 0x3FFFF},
    };
    return c >= scripts[0].first && std::ranges::any_of(scripts, [&](const auto& script) {
               return c >= script.first && c <= script.second;
           });
}

std::optional<std::uint32_t> entry_of(Connection& db, std::string_view kind, std::string_view id) {
    Rows rows = db.query("SELECT number FROM search.entries WHERE id=?1 AND kind=?2", id, kind);
    if (!rows.next()) return std::nullopt;
    return static_cast<std::uint32_t>(rows.integer(0));
}

void add_words(Connection& db, std::uint32_t entry, std::string_view text, std::int64_t message = 0) {
    WordRows& rows = db.derived<WordRows>();
    const auto row = static_cast<std::int64_t>(rows.entry_of_row.size());
    rows.entry_of_row.push_back(entry);
    rows.message_of_row.push_back(static_cast<std::uint32_t>(message));
    db.run("INSERT INTO search.words(rowid,text) VALUES(?1,?2)", row, text);
    if (rows.is_made_at_once) return;
    // Each transaction adds a segment to the index, a long text a large one. SQLite allows 2000 segments;
    // beyond that, every write would fail.
    constexpr std::size_t between_tidying = 16'000;
    constexpr std::size_t smallest_part = 1'000;
    rows.untidied += text.size() + smallest_part;
    while (rows.untidied >= between_tidying)
        rows.untidied = tidy_index(db) ? rows.untidied - between_tidying : 0;
}

std::int64_t hash_of(std::string_view text) {
    return static_cast<std::int64_t>(base::quick_hash(text));
}

void add_entry(Connection& db, std::string_view kind, std::string_view id, std::string_view text) {
    const std::uint32_t entry = ++db.derived<WordRows>().last_entry;
    add_words(db, entry, as_indexed(text));
    db.run("INSERT INTO search.entries VALUES(?1,?2,?3,?4)", static_cast<std::int64_t>(entry), id, kind,
           hash_of(text));
}

void index_later(Connection& db, IndexPart::Source source, std::int64_t first_row, std::int64_t last_row) {
    if (first_row > last_row) return;
    IndexWork& work = db.derived<IndexWork>();
    work.parts.push_back({source, last_row + 1, first_row});
    work.has_stopped = false;
    db.search_wanted();
}

}  // namespace

std::string as_indexed(std::string_view text) {
    constexpr char32_t first_beyond_latin = 0x250;  // below it, FTS5 removes accents itself
    std::string words;
    words.reserve(text.size());
    while (!text.empty()) {
        const char* const at = text.data();
        const char32_t c = base::next_character(text);
        const bool is_alone = is_written_without_gaps(c);
        if (is_alone) words += ' ';
        if (const std::string_view typed = base::as_typed(c); !typed.empty()) {
            words += typed;
        } else if (c < first_beyond_latin || is_alone) {
            words.append(at, text.data());
        } else if (!base::is_accent(c)) {
            base::append_character(words, base::without_accent(c));
        }
    }
    return words;
}

std::string match_expression(std::string_view query, std::string_view between) {
    constexpr std::size_t most_words = 15;
    constexpr std::size_t most_letters = 200;  // in scripts without spaces, a whole text can be one word
    std::vector<std::string_view> words = base::words(query);
    words.resize(std::min(words.size(), most_words));
    const auto has_letters = [](std::string_view word) {
        while (!word.empty()) {
            if (base::is_alphanumeric(base::next_character(word))) return true;
        }
        return false;
    };
    // Ignores words without letters, such as "&" in "Research & Development", which no text contains. A query
    // of nothing else finds nothing.
    if (std::ranges::any_of(words, has_letters))
        std::erase_if(words, [&](std::string_view word) { return !has_letters(word); });
    std::string expression;
    for (const std::string_view word : words) {
        std::string phrase = as_indexed(base::first_characters(word, most_letters));
        std::erase_if(phrase, [](char c) { return c == '"' || c == '\0'; });
        if (!expression.empty()) expression += between;
        expression += '"' + phrase + "\"*";
    }
    return expression;
}

void attach_words(Connection& db, std::string_view file) {
    db.run("ATTACH ?1 AS search", file);
    set_up_words(db);
}

// The journal stays in memory, because a file would reveal the words.
void set_up_words(Connection& db) {
    db.script(
        "PRAGMA search.journal_mode=MEMORY; PRAGMA search.synchronous=OFF; PRAGMA search.cache_size=-24000;"
        "PRAGMA search.locking_mode=EXCLUSIVE");
}

// The index stores no copy of the texts. Each entry has a hash of its text to detect changes; all messages of
// a conversation share one entry.
//
// Automatic merging of segments is off, because it would block for a tenth of a second at a time.
// tidy_index() merges a little with every few texts instead. The two-letter prefix index makes short prefixes
// as fast as whole words.
void make_word_tables(Connection& db) {
    db.script(
        "CREATE VIRTUAL TABLE search.words USING fts5(text,content='',prefix='2',"
        "tokenize='unicode61 remove_diacritics 2');"
        "INSERT INTO search.words(words,rank) VALUES('automerge',0);"
        "INSERT INTO search.words(words,rank) VALUES('crisismerge',200);"
        "CREATE TABLE search.entries(number INTEGER PRIMARY KEY,id TEXT,kind TEXT,hash INTEGER);"
        "CREATE INDEX search.entry_ids ON entries(id);");
}

void open_search_index(Connection& db) {
    attach_words(db, "");
    make_word_tables(db);
}

bool tidy_index(Connection& db) {
    constexpr int pages = 16;
    const sqlite3_int64 before = sqlite3_total_changes64(db.handle());
    db.run("INSERT INTO search.words(words,rank) VALUES('merge',?1)", pages);
    return sqlite3_total_changes64(db.handle()) - before >= 2;  // the command itself counts as one
}

void index_text(Connection& db, std::string_view kind, std::string_view id, std::string_view text) {
    {
        Rows same = db.query("SELECT 1 FROM search.entries WHERE id=?1 AND kind=?2 AND hash=?3", id, kind,
                             hash_of(text));
        if (same.next()) return;
    }
    forget_text(db, kind, id);
    add_entry(db, kind, id, text);
}

void index_text_if_missing(Connection& db, std::string_view kind, std::string_view id,
                           std::string_view text) {
    if (!entry_of(db, kind, id)) add_entry(db, kind, id, text);
}

void forget_entry(Connection& db, std::uint32_t number) {
    db.run("DELETE FROM search.entries WHERE number=?1", std::int64_t{number});
}

void forget_text(Connection& db, std::string_view kind, std::string_view id) {
    db.run("DELETE FROM search.entries WHERE id=?1 AND kind=?2", id, kind);
}

void index_message(Connection& db, std::string_view conversation, std::string_view text, std::int64_t row) {
    std::optional<std::uint32_t> entry = entry_of(db, "message", conversation);
    if (!entry) {
        entry = ++db.derived<WordRows>().last_entry;
        db.run("INSERT INTO search.entries(number,id,kind) VALUES(?1,?2,'message')",
               static_cast<std::int64_t>(*entry), conversation);
    }
    add_words(db, *entry, as_indexed(text), row);
}

void forget_conversation_text(Connection& db, std::string_view conversation) {
    forget_text(db, "conversation", conversation);
    db.run("DELETE FROM search.entries WHERE id=?1 AND kind='message'", conversation);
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

std::optional<std::vector<std::string>> find_text(Connection& db, std::string_view query,
                                                  std::string_view kind) {
    constexpr std::size_t most = 20'000;
    const std::string expression = match_expression(query);
    if (expression.empty()) return std::nullopt;
    const WordRows& known = db.derived<WordRows>();
    std::vector<bool> is_found(known.last_entry + 1);
    std::unordered_set<std::string> ids;
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1", expression);
    while (ids.size() < most && rows.next()) {
        const std::uint32_t entry = known.entry_of_row[static_cast<std::size_t>(rows.integer(0))];
        if (is_found[entry]) continue;
        is_found[entry] = true;
        Rows id = db.query("SELECT id FROM search.entries WHERE number=?1 AND (?2='' OR kind=?2)",
                           static_cast<std::int64_t>(entry), kind);
        if (id.next()) ids.insert(id.text_copy(0));
    }
    return std::vector<std::string>{ids.begin(), ids.end()};
}

std::unordered_map<std::string, std::int64_t> find_places(Connection& db, std::string_view query,
                                                          const std::vector<std::string>& conversations) {
    std::unordered_map<std::uint32_t, std::string_view> wanted;  // by entry
    for (const std::string& id : conversations)
        if (const auto entry = entry_of(db, "message", id)) wanted.emplace(*entry, id);
    std::unordered_map<std::string, std::int64_t> places;
    const WordRows& known = db.derived<WordRows>();
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1", match_expression(query));
    while (!wanted.empty() && rows.next()) {
        const auto row = static_cast<std::size_t>(rows.integer(0));
        const auto conversation = wanted.find(known.entry_of_row[row]);
        if (conversation == wanted.end() || known.message_of_row[row] == 0) continue;
        places.emplace(conversation->second, known.message_of_row[row]);
        wanted.erase(conversation);
    }
    return places;
}

std::vector<FoundMessage> find_messages(Connection& db, const std::vector<std::string>& words) {
    constexpr int most = 3000;
    std::vector<FoundMessage> found;
    const WordRows& known = db.derived<WordRows>();
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1 ORDER BY rank LIMIT ?2",
                         match_expression(base::join(words, " "), " OR "), most);
    while (rows.next()) {
        const auto row = static_cast<std::size_t>(rows.integer(0));
        if (known.message_of_row[row] == 0) continue;
        Rows id = db.query("SELECT id FROM search.entries WHERE number=?1",
                           static_cast<std::int64_t>(known.entry_of_row[row]));
        if (id.next()) found.push_back({id.text_copy(0), std::int64_t{known.message_of_row[row]}});
    }
    return found;
}

bool is_common_word(Connection& db, std::string_view word) {
    constexpr int many = 20'000;
    Rows rows = db.query("SELECT count(*) FROM (SELECT 1 FROM search.words WHERE words MATCH ?1 LIMIT ?2)",
                         match_expression(word), many + 1);
    return rows.next() && rows.integer(0) > many;
}

IndexState index_state(Connection& db) {
    const IndexWork& work = db.derived<IndexWork>();
    if (work.has_stopped) return IndexState::failed;
    if (!work.parts.empty()) return IndexState::building;
    return work.is_incomplete ? IndexState::failed : IndexState::complete;
}

void index_conversations_later(Connection& db, std::int64_t first_row, std::int64_t last_row) {
    index_later(db, IndexPart::conversations, first_row, last_row);
}

void index_messages_later(Connection& db, std::int64_t first_row, std::int64_t last_row) {
    index_later(db, IndexPart::messages, first_row, last_row);
}

void index_all_later(Connection& db) {
    db.script("DETACH search");
    open_search_index(db);
    db.derived<IndexWork>() = {};
    db.derived<WordRows>() = {};
    db.search_wanted();
}

}  // namespace store
