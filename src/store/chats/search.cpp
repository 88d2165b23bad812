#include "store/chats/search.h"

#include <algorithm>
#include <unordered_set>

#include "base/accents.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/chats/search_internals.h"

namespace store {

namespace {

constexpr std::string_view searchable_members[] = {"name", "description", "role",  "personality",
                                                   "text", "prompt",      "output"};

// Scripts without spaces between words. Each of their characters is indexed as a word, so that a search
// matches anywhere in a sentence.
bool is_written_without_spaces(char32_t c) {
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
    WordRows& rows = db.cached<WordRows>();
    const auto row = static_cast<std::int64_t>(rows.entry_of_row.size());
    rows.entry_of_row.push_back(entry);
    rows.message_of_row.push_back(static_cast<std::uint32_t>(message));
    db.run("INSERT INTO search.words(rowid,text) VALUES(?1,?2)", row, text);
    if (rows.is_bulk_built) return;
    // Each transaction adds a segment to the index, a long text a large one. SQLite allows 2000 segments;
    // beyond that, every write would fail.
    constexpr std::size_t bytes_between_merges = 16'000;
    constexpr std::size_t min_segment_bytes = 1'000;
    rows.unmerged_bytes += text.size() + min_segment_bytes;
    while (rows.unmerged_bytes >= bytes_between_merges)
        rows.unmerged_bytes = merge_index_segments(db) ? rows.unmerged_bytes - bytes_between_merges : 0;
}

std::int64_t hash_of(std::string_view text) {
    return static_cast<std::int64_t>(base::quick_hash(text));
}

void add_entry(Connection& db, std::string_view kind, std::string_view id, std::string_view text) {
    const std::uint32_t entry = ++db.cached<WordRows>().last_entry;
    add_words(db, entry, normalize_for_index(text));
    db.run("INSERT INTO search.entries VALUES(?1,?2,?3,?4)", static_cast<std::int64_t>(entry), id, kind,
           hash_of(text));
}

void index_later(Connection& db, IndexPart::Source source, std::int64_t first_row, std::int64_t last_row) {
    if (first_row > last_row) return;
    IndexingState& work = db.cached<IndexingState>();
    work.parts.push_back({source, last_row + 1, first_row});
    work.has_stopped = false;
    db.wake_indexer();
}

}  // namespace

std::string normalize_for_index(std::string_view text) {
    constexpr char32_t first_beyond_latin = 0x250;  // below it, FTS5 removes accents itself
    std::string normalized;
    normalized.reserve(text.size());
    while (!text.empty()) {
        const char* const at = text.data();
        const char32_t c = base::next_character(text);
        const bool is_separate_word = is_written_without_spaces(c);
        if (is_separate_word) normalized += ' ';
        if (const std::string_view typed = base::transliterate(c); !typed.empty()) {
            normalized += typed;
        } else if (c < first_beyond_latin || is_separate_word) {
            normalized.append(at, text.data());
        } else if (!base::is_accent(c)) {
            base::append_character(normalized, base::without_accent(c));
        }
    }
    return normalized;
}

std::string match_expression(std::string_view query, std::string_view separator) {
    constexpr std::size_t max_words = 15;
    constexpr std::size_t max_letters = 200;  // in scripts without spaces, a whole text can be one word
    std::vector<std::string_view> words = base::words(query);
    words.resize(std::min(words.size(), max_words));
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
        std::string phrase = normalize_for_index(base::first_characters(word, max_letters));
        std::erase_if(phrase, [](char c) { return c == '"' || c == '\0'; });
        if (!expression.empty()) expression += separator;
        expression += '"' + phrase + "\"*";
    }
    return expression;
}

void attach_index(Connection& db, std::string_view file) {
    db.run("ATTACH ?1 AS search", file);
    configure_index(db);
}

// The journal stays in memory, because a file would reveal the words.
void configure_index(Connection& db) {
    db.run_script(
        "PRAGMA search.journal_mode=MEMORY; PRAGMA search.synchronous=OFF; PRAGMA search.cache_size=-24000;"
        "PRAGMA search.locking_mode=EXCLUSIVE");
}

// The index stores no copy of the texts. Each entry has a hash of its text to detect changes; all messages of
// a conversation share one entry.
//
// Automatic merging of segments is off, because it would block for a tenth of a second at a time.
// merge_index_segments() merges a little with every few texts instead. The two-letter prefix index makes
// short prefixes as fast as whole words.
void create_index_tables(Connection& db) {
    db.run_script(
        "CREATE VIRTUAL TABLE search.words USING fts5(text,content='',prefix='2',"
        "tokenize='unicode61 remove_diacritics 2');"
        "INSERT INTO search.words(words,rank) VALUES('automerge',0);"
        "INSERT INTO search.words(words,rank) VALUES('crisismerge',200);"
        "CREATE TABLE search.entries(number INTEGER PRIMARY KEY,id TEXT,kind TEXT,hash INTEGER);"
        "CREATE INDEX search.entry_ids ON entries(id);");
}

void open_search_index(Connection& db) {
    attach_index(db, "");
    create_index_tables(db);
}

bool merge_index_segments(Connection& db) {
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
    remove_text(db, kind, id);
    add_entry(db, kind, id, text);
}

void index_text_if_missing(Connection& db, std::string_view kind, std::string_view id,
                           std::string_view text) {
    if (!entry_of(db, kind, id)) add_entry(db, kind, id, text);
}

void remove_index_entry(Connection& db, std::uint32_t number) {
    db.run("DELETE FROM search.entries WHERE number=?1", std::int64_t{number});
}

void remove_text(Connection& db, std::string_view kind, std::string_view id) {
    db.run("DELETE FROM search.entries WHERE id=?1 AND kind=?2", id, kind);
}

void index_message(Connection& db, std::string_view conversation, std::string_view text, std::int64_t row) {
    std::optional<std::uint32_t> entry = entry_of(db, "message", conversation);
    if (!entry) {
        entry = ++db.cached<WordRows>().last_entry;
        db.run("INSERT INTO search.entries(number,id,kind) VALUES(?1,?2,'message')",
               static_cast<std::int64_t>(*entry), conversation);
    }
    add_words(db, *entry, normalize_for_index(text), row);
}

void remove_conversation_text(Connection& db, std::string_view conversation) {
    remove_text(db, "conversation", conversation);
    db.run("DELETE FROM search.entries WHERE id=?1 AND kind='message'", conversation);
}

bool is_searchable(Table table) {
    return table == Table::tasks || table == Table::agents || table == Table::memory ||
           table == Table::projects;
}

std::string searchable_text(const std::function<std::string_view(std::string_view member)>& text_of) {
    std::string words;
    for (const std::string_view name : searchable_members) {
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
    constexpr std::size_t max_ids = 20'000;
    const std::string expression = match_expression(query);
    if (expression.empty()) return std::nullopt;
    const WordRows& word_rows = db.cached<WordRows>();
    std::vector<bool> is_found(word_rows.last_entry + 1);
    std::unordered_set<std::string> ids;
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1", expression);
    while (ids.size() < max_ids && rows.next()) {
        const std::uint32_t entry = word_rows.entry_of_row[static_cast<std::size_t>(rows.integer(0))];
        if (is_found[entry]) continue;
        is_found[entry] = true;
        Rows id = db.query("SELECT id FROM search.entries WHERE number=?1 AND (?2='' OR kind=?2)",
                           static_cast<std::int64_t>(entry), kind);
        if (id.next()) ids.insert(id.text_copy(0));
    }
    return std::vector<std::string>{ids.begin(), ids.end()};
}

std::unordered_map<std::string, std::int64_t> find_matching_rows(
    Connection& db, std::string_view query, const std::vector<std::string>& conversations) {
    std::unordered_map<std::uint32_t, std::string_view> remaining;  // by entry
    for (const std::string& id : conversations)
        if (const auto entry = entry_of(db, "message", id)) remaining.emplace(*entry, id);
    std::unordered_map<std::string, std::int64_t> message_rows;
    const WordRows& word_rows = db.cached<WordRows>();
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1", match_expression(query));
    while (!remaining.empty() && rows.next()) {
        const auto row = static_cast<std::size_t>(rows.integer(0));
        const auto conversation = remaining.find(word_rows.entry_of_row[row]);
        if (conversation == remaining.end() || word_rows.message_of_row[row] == 0) continue;
        message_rows.emplace(conversation->second, word_rows.message_of_row[row]);
        remaining.erase(conversation);
    }
    return message_rows;
}

std::vector<FoundMessage> find_messages(Connection& db, const std::vector<std::string>& words) {
    constexpr int max_rows = 3000;
    std::vector<FoundMessage> found;
    const WordRows& word_rows = db.cached<WordRows>();
    Rows rows = db.query("SELECT rowid FROM search.words WHERE words MATCH ?1 ORDER BY rank LIMIT ?2",
                         match_expression(base::join(words, " "), " OR "), max_rows);
    while (rows.next()) {
        const auto row = static_cast<std::size_t>(rows.integer(0));
        if (word_rows.message_of_row[row] == 0) continue;
        Rows id = db.query("SELECT id FROM search.entries WHERE number=?1",
                           static_cast<std::int64_t>(word_rows.entry_of_row[row]));
        if (id.next()) found.push_back({id.text_copy(0), std::int64_t{word_rows.message_of_row[row]}});
    }
    return found;
}

bool is_common_word(Connection& db, std::string_view word) {
    constexpr int common_count = 20'000;
    Rows rows = db.query("SELECT count(*) FROM (SELECT 1 FROM search.words WHERE words MATCH ?1 LIMIT ?2)",
                         match_expression(word), common_count + 1);
    return rows.next() && rows.integer(0) > common_count;
}

IndexState index_state(Connection& db) {
    const IndexingState& work = db.cached<IndexingState>();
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
    db.run_script("DETACH search");
    open_search_index(db);
    db.cached<IndexingState>() = {};
    db.cached<WordRows>() = {};
    db.wake_indexer();
}

}  // namespace store
