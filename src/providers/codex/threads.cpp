#include <unordered_set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "providers/codex/codex.h"
#include "store/connection.h"
#include "store/session_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

// Returns the threads whose transcripts are still readable.
std::unordered_set<std::string> readable_threads(const fs::path& home) {
    std::unordered_set<std::string> threads;
    std::error_code error;
    for (fs::recursive_directory_iterator at{home / "sessions", error}, end; !error && at != end;
         at.increment(error)) {
        if (auto id = store::session_id_in_name(at->path().filename().native()))
            threads.insert(std::move(*id));
    }
    return threads;
}

std::vector<std::string> texts(store::Connection& db, const std::string& query) {
    std::vector<std::string> all;
    store::Rows rows = db.query(query);
    while (rows.next())
        all.push_back(rows.text_copy(0));
    return all;
}

bool has_column(store::Connection& db, const std::string& table, const char* column) {
    return db.query("SELECT 1 FROM pragma_table_info(?1) WHERE name=?2", table, column).next();
}

void delete_history(store::Connection& db, const std::unordered_set<std::string>& kept) {
    for (const std::string& table : texts(db, "SELECT name FROM sqlite_master WHERE type='table'")) {
        if (!has_column(db, table, "thread_id")) continue;
        for (const std::string& thread :
             texts(db, "SELECT DISTINCT thread_id FROM " + store::quote_identifier(table)))
            if (!kept.contains(thread))
                db.run("DELETE FROM " + store::quote_identifier(table) + " WHERE thread_id=?1", thread);
    }
}

void clear_titles(store::Connection& db, const std::unordered_set<std::string>& kept) {
    std::vector<std::string> blank, filled;
    for (const char* const column : {"title", "first_user_message", "preview"}) {
        if (!has_column(db, "threads", column)) continue;
        blank.push_back(std::string{column} + "=''");
        filled.push_back("length(" + std::string{column} + ")>0");
    }
    if (blank.empty()) return;
    for (const std::string& thread : texts(db, "SELECT id FROM threads WHERE " + base::join(filled, " OR ")))
        if (!kept.contains(thread))
            db.run("UPDATE threads SET " + base::join(blank, ",") + " WHERE id=?1", thread);
}

}  // namespace

void delete_codex_threads(const fs::path& home, const std::string&) {
    const std::unordered_set<std::string> kept = readable_threads(home);
    for (const fs::path& file : base::entries_of(home)) {
        const std::string name = file.filename();
        const bool is_history = name.starts_with("thread_history");
        if (!name.ends_with(".sqlite") || !(is_history || name.starts_with("state_"))) continue;
        try {
            store::Connection db{file, store::Connection::read_write};
            db.run("PRAGMA busy_timeout=2000");
            db.run("PRAGMA secure_delete=1");
            db.run("PRAGMA trusted_schema=1");  // indexes use JSON functions
            {
                store::Savepoint savepoint{db, "forget"};
                (is_history ? delete_history : clear_titles)(db, kept);
                savepoint.release();
            }
            db.run("PRAGMA wal_checkpoint(TRUNCATE)");
        } catch (const Failure&) {
            // Ignored: the database is in use. The end of the next turn tries again.
        }
    }
}

}  // namespace providers
