#include "store/chats/saved_search_index.h"

#include "base/failure.h"
#include "store/chats/search.h"
#include "store/chats/searchable_texts.h"
#include "store/sealed_blocks.h"
#include "store/sealing_vfs.h"
#include "store/workspace.h"

namespace store {

namespace {

namespace fs = std::filesystem;

// Format version. Increase it when normalize_for_index() or the tables change.
constexpr std::int64_t format_version = 1;

fs::path sibling_file(const fs::path& workspace, std::string_view name) {
    return workspace.native() + std::string{name} + std::string{sealed_extension};
}

fs::path unfinished_index_file(const fs::path& workspace) {
    return sibling_file(workspace, "-new-words");
}

std::int64_t read_number(Connection& db, const char* query) {
    Rows rows = db.query(query);
    return rows.next() ? rows.integer(0) : 0;
}

// A temporary file, removed unless it is renamed to its final name.
class UnfinishedFile {
  public:
    explicit UnfinishedFile(fs::path path) : path_(std::move(path)) { remove(); }
    ~UnfinishedFile() { remove(); }
    UnfinishedFile(const UnfinishedFile&) = delete;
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
Connection create_file(Workspace& workspace, const fs::path& file) {
    const auto db = workspace.lock();
    return {file, Connection::read_write};
}

void index_table(Connection& saved_index, Workspace& workspace, Connection& reader, IndexPart part,
                 const std::stop_token& stop) {
    const WordRows& rows = saved_index.cached<WordRows>();
    while (!stop.stop_requested()) {
        const SearchableTexts found = read_texts(reader, part);
        for (const SearchableText& text : found.texts) {
            index(saved_index, text);
            saved_index.run("INSERT INTO search.texts VALUES(?1,?2,?3,?4,?5)", rows.entry_of_row.size() - 1,
                            std::int64_t{rows.entry_of_row.back()}, static_cast<int>(text.source), text.row,
                            text.digest);
        }
        for (const UnreadableRow& row : found.unreadable)
            mark_unreadable(*workspace.lock(), row);
        if (found.is_end) return;
        part.before = found.last_row;
    }
}

// Merges the segments of the index: few segments make searches fast, and the live index never starts to merge
// them.
void merge_segments(Connection& saved_index, const std::stop_token& stop) {
    saved_index.run("INSERT INTO search.words(words,rank) VALUES('merge',-1000)");
    while (!stop.stop_requested() && merge_index_segments(saved_index)) {
    }
}

}  // namespace

fs::path saved_index_file(const fs::path& workspace) {
    return sibling_file(workspace, "-words");
}

void delete_saved_index(Connection& db) {
    std::error_code missing;
    // First, because it could be renamed to the other one meanwhile.
    fs::remove(unfinished_index_file(db.file()), missing);
    fs::remove(saved_index_file(db.file()), missing);
}

bool is_saved_index_intact(const fs::path& saved, const std::stop_token& stop) {
    const SealedBlocks blocks{saved};
    if (!blocks.are_intact(stop)) return false;
    try {
        Connection saved_index{saved, Connection::read_only};
        return read_number(saved_index, "PRAGMA user_version") == format_version &&
               read_number(saved_index, "PRAGMA page_count") == static_cast<std::int64_t>(blocks.count());
    } catch (const Failure&) {
        return false;
    }
}

void save_search_index(Workspace& workspace, const std::stop_token& stop) {
    const UnfinishedFile unfinished{unfinished_index_file(workspace.file())};
    const auto reader = open_read_only(workspace.file());
    {
        Connection saved_index = create_file(workspace, unfinished.path());
        sqlite3_db_config(saved_index.handle(), SQLITE_DBCONFIG_MAINDBNAME, "search");
        configure_index(saved_index);
        saved_index.cached<WordRows>().is_bulk_built = true;
        create_index_tables(saved_index);
        saved_index.run_script(
            "CREATE TABLE search.texts(row INTEGER PRIMARY KEY,entry INTEGER,source INTEGER,number INTEGER,"
            "seal INTEGER);"
            "INSERT INTO search.words(words,rank) VALUES('hashsize',16000000);");
        Savepoint savepoint{saved_index, "save_words"};
        for (const IndexPart& part : all_index_parts)
            index_table(saved_index, workspace, *reader, part, stop);
        savepoint.release();
        merge_segments(saved_index, stop);
        saved_index.run("INSERT INTO search.words(words,rank) VALUES('hashsize',1000000)");
        saved_index.run("PRAGMA search.user_version=" + std::to_string(format_version));
    }
    if (!stop.stop_requested()) fs::rename(unfinished.path(), saved_index_file(workspace.file()));
}

void load_saved_index(Connection& db, const fs::path& saved) {
    db.run_script("DETACH search");
    attach_index(db, saved.native());
    WordRows& rows = db.cached<WordRows>() = {};
    const auto count = static_cast<std::size_t>(read_number(db, "SELECT max(row)+1 FROM search.texts"));
    rows.entry_of_row.resize(count);
    rows.message_of_row.resize(count);
    rows.last_entry = static_cast<std::uint32_t>(read_number(db, "SELECT max(number) FROM search.entries"));
    db.cached<IndexingState>() = {.has_begun = true};
}

IndexComparison compare_saved_index(Connection& reader, const fs::path& saved, const std::stop_token& stop) {
    IndexComparison compared;
    Connection saved_index{saved, Connection::read_only};
    Rows indexed = saved_index.query("SELECT entry,source,number,seal FROM texts ORDER BY row");
    bool has_row = indexed.next();
    for (const auto& [source, before, first] : all_index_parts) {
        bool is_in_missing_range = false;
        const auto consume_indexed_row = [&](bool is_same) {
            const auto entry = static_cast<std::uint32_t>(indexed.integer(0));
            const auto row = static_cast<std::uint32_t>(indexed.integer(2));
            const bool is_message = source == IndexPart::messages;
            compared.entry_of_row.push_back(is_same ? entry : 0);
            compared.message_of_row.push_back(is_same && is_message ? row : 0);
            compared.has_stale |= !is_same;
            if (!is_same && !is_message) compared.stale.push_back(entry);
            has_row = indexed.next();
        };
        const auto is_indexed_from = [&](std::int64_t row) {
            return has_row && indexed.integer(1) == source && indexed.integer(2) >= row;
        };
        scan_rows(reader, source, stop, [&](std::int64_t row, std::int64_t digest) {
            while (is_indexed_from(row + 1))
                consume_indexed_row(false);
            const bool is_same = is_indexed_from(row) && indexed.integer(3) == digest;
            if (is_indexed_from(row)) consume_indexed_row(is_same);
            if (is_same) {
                ++compared.same;
            } else {
                ++compared.different;
                if (!is_in_missing_range) compared.missing.push_back({source, row + 1, row});
                compared.missing.back().first = row;
            }
            is_in_missing_range = !is_same;
        });
        while (is_indexed_from(std::numeric_limits<std::int64_t>::min()))
            consume_indexed_row(false);
    }
    return compared;
}

void apply_index_comparison(Connection& db, IndexComparison compared) {
    WordRows& rows = db.cached<WordRows>();
    std::ranges::copy(compared.entry_of_row, rows.entry_of_row.begin());
    std::ranges::copy(compared.message_of_row, rows.message_of_row.begin());
    std::deque<IndexPart>& parts = db.cached<IndexingState>().parts;
    parts.erase(parts.begin(), parts.begin() + std::size(all_index_parts));
    parts.insert(parts.begin(), compared.missing.begin(), compared.missing.end());
}

}  // namespace store
