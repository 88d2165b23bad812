#include "store/chats/saved_words.h"

#include "base/failure.h"
#include "store/chats/search.h"
#include "store/chats/searched_texts.h"
#include "store/sealed_blocks.h"
#include "store/temporary_files.h"
#include "store/workspace.h"

namespace store {

namespace {

namespace fs = std::filesystem;

// Format version. Increase it when as_indexed() or the tables change.
constexpr std::int64_t form = 1;

fs::path beside(const fs::path& workspace, std::string_view name) {
    return workspace.native() + std::string{name} + std::string{sealed_ending};
}

fs::path unfinished_words(const fs::path& workspace) {
    return beside(workspace, "-new-words");
}

std::int64_t number_of(Connection& db, const char* query) {
    Rows rows = db.query(query);
    return rows.next() ? rows.integer(0) : 0;
}

// A temporary file, removed unless it is renamed to its final name.
class Unfinished {
  public:
    explicit Unfinished(fs::path path) : path_(std::move(path)) { remove(); }
    ~Unfinished() { remove(); }
    Unfinished(const Unfinished&) = delete;
    const fs::path& path() const { return path_; }

  private:
    void remove() const {
        std::error_code ignored;
        fs::remove(path_, ignored);
    }
    fs::path path_;
};

// Creates the file under the workspace lock, so that every later deletion finds the file, and texts deleted
// earlier are not read.
Connection begin_file(Workspace& workspace, const fs::path& file) {
    const auto db = workspace.lock();
    return {file, Connection::read_write};
}

void index_table(Connection& words, Workspace& workspace, Connection& reader, IndexPart part,
                 const std::stop_token& stop) {
    const WordRows& rows = words.derived<WordRows>();
    while (!stop.stop_requested()) {
        const SearchedTexts found = read_texts(reader, part);
        for (const SearchedText& text : found.texts) {
            index(words, text);
            words.run("INSERT INTO search.texts VALUES(?1,?2,?3,?4,?5)", rows.entry_of_row.size() - 1,
                      std::int64_t{rows.entry_of_row.back()}, static_cast<int>(text.source), text.row,
                      text.seal);
        }
        for (const Unreadable& row : found.unreadable)
            note_unreadable(*workspace.lock(), row);
        if (found.is_end) return;
        part.before = found.last_row;
    }
}

// Merges the segments of the index: few segments make searches fast, and the live index never starts to merge
// them.
void join_parts(Connection& words, const std::stop_token& stop) {
    words.run("INSERT INTO search.words(words,rank) VALUES('merge',-1000)");
    while (!stop.stop_requested() && tidy_index(words)) {
    }
}

}  // namespace

fs::path saved_words(const fs::path& workspace) {
    return beside(workspace, "-words");
}

void forget_saved_words(Connection& db) {
    std::error_code missing;
    // First, because it could be renamed to the other one meanwhile.
    fs::remove(unfinished_words(db.file()), missing);
    fs::remove(saved_words(db.file()), missing);
}

bool are_words_sound(const fs::path& saved, const std::stop_token& stop) {
    const SealedBlocks blocks{saved};
    if (!blocks.are_sound(stop)) return false;
    try {
        Connection words{saved, Connection::read_only};
        return number_of(words, "PRAGMA user_version") == form &&
               number_of(words, "PRAGMA page_count") == static_cast<std::int64_t>(blocks.count());
    } catch (const Failure&) {
        return false;
    }
}

void save_words(Workspace& workspace, const std::stop_token& stop) {
    const Unfinished unfinished{unfinished_words(workspace.file())};
    const auto reader = open_read_only(workspace.file());
    {
        Connection words = begin_file(workspace, unfinished.path());
        sqlite3_db_config(words.handle(), SQLITE_DBCONFIG_MAINDBNAME, "search");
        set_up_words(words);
        words.derived<WordRows>().is_made_at_once = true;
        make_word_tables(words);
        words.script(
            "CREATE TABLE search.texts(row INTEGER PRIMARY KEY,entry INTEGER,source INTEGER,number INTEGER,"
            "seal INTEGER);"
            "INSERT INTO search.words(words,rank) VALUES('hashsize',16000000);");
        Savepoint savepoint{words, "save_words"};
        for (const IndexPart& part : everything)
            index_table(words, workspace, *reader, part, stop);
        savepoint.release();
        join_parts(words, stop);
        words.run("INSERT INTO search.words(words,rank) VALUES('hashsize',1000000)");
        words.run("PRAGMA search.user_version=" + std::to_string(form));
    }
    if (!stop.stop_requested()) fs::rename(unfinished.path(), saved_words(workspace.file()));
}

void take_up_words(Connection& db, const fs::path& saved) {
    db.script("DETACH search");
    attach_words(db, saved.native());
    WordRows& rows = db.derived<WordRows>() = {};
    const auto count = static_cast<std::size_t>(number_of(db, "SELECT max(row)+1 FROM search.texts"));
    rows.entry_of_row.resize(count);
    rows.message_of_row.resize(count);
    rows.last_entry = static_cast<std::uint32_t>(number_of(db, "SELECT max(number) FROM search.entries"));
    db.derived<IndexWork>() = {.has_begun = true};
}

ComparedWords compare_words(Connection& reader, const fs::path& saved, const std::stop_token& stop) {
    ComparedWords compared;
    Connection words{saved, Connection::read_only};
    Rows known = words.query("SELECT entry,source,number,seal FROM texts ORDER BY row");
    bool is_one_left = known.next();
    for (const auto& [source, before, first] : everything) {
        bool is_in_part = false;  // inside a range of missing rows
        const auto pass = [&](bool is_same) {
            const auto entry = static_cast<std::uint32_t>(known.integer(0));
            const auto row = static_cast<std::uint32_t>(known.integer(2));
            const bool is_message = source == IndexPart::messages;
            compared.entry_of_row.push_back(is_same ? entry : 0);
            compared.message_of_row.push_back(is_same && is_message ? row : 0);
            compared.has_gone |= !is_same;
            if (!is_same && !is_message) compared.gone.push_back(entry);
            is_one_left = known.next();
        };
        const auto is_known_from = [&](std::int64_t row) {
            return is_one_left && known.integer(1) == source && known.integer(2) >= row;
        };
        look_through(reader, source, stop, [&](std::int64_t row, std::int64_t seal) {
            while (is_known_from(row + 1))
                pass(false);
            const bool is_same = is_known_from(row) && known.integer(3) == seal;
            if (is_known_from(row)) pass(is_same);
            if (is_same) {
                ++compared.same;
            } else {
                ++compared.different;
                if (!is_in_part) compared.missing.push_back({source, row + 1, row});
                compared.missing.back().first = row;
            }
            is_in_part = !is_same;
        });
        while (is_known_from(std::numeric_limits<std::int64_t>::min()))
            pass(false);
    }
    return compared;
}

void note_compared(Connection& db, ComparedWords compared) {
    WordRows& rows = db.derived<WordRows>();
    std::ranges::copy(compared.entry_of_row, rows.entry_of_row.begin());
    std::ranges::copy(compared.message_of_row, rows.message_of_row.begin());
    std::deque<IndexPart>& parts = db.derived<IndexWork>().parts;
    parts.erase(parts.begin(), parts.begin() + std::size(everything));
    parts.insert(parts.begin(), compared.missing.begin(), compared.missing.end());
}

}  // namespace store
