#include "providers/put_away.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>
#include <unordered_set>
#include <vector>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/seal_file.h"
#include "providers/agent_jobs.h"
#include "providers/agent_programs.h"
#include "providers/codex/setup.h"
#include "providers/sessions.h"
#include "store/connection.h"
#include "store/session_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

std::mutex mutex;
std::condition_variable changed;
std::multiset<std::string> under_way;

bool is_sealed(const fs::path& file) {
    return file.native().ends_with(store::put_away_ending);
}

// Links are none.
std::vector<fs::path> files_of(const KeptSession& session) {
    std::vector<fs::path> files;
    std::error_code error;
    const auto add = [&](const fs::path& path) {
        if (fs::is_regular_file(fs::symlink_status(path, error))) files.push_back(path);
    };
    for (const fs::path& entry : find_session_files(session.home, session.method, session.id)) {
        add(entry);
        if (!fs::is_directory(fs::symlink_status(entry, error))) continue;
        for (fs::recursive_directory_iterator at{entry, error}, end; !error && at != end; at.increment(error))
            add(at->path());
    }
    return files;
}

void seal_away(const fs::path& file) {
    const fs::path sealed = file.string() + std::string{store::put_away_ending};
    std::error_code error;
    try {
        platform::seal_file(file, sealed);
    } catch (const Failure&) {
        fs::remove(sealed, error);  // better no session than one that everybody can read
    }
    fs::remove(file, error);
}

// Where a cut left both, the plain one is whole, and the program may have gone on in it.
bool open_again(const fs::path& sealed, const fs::path& plain) {
    std::error_code error;
    try {
        if (!fs::exists(plain, error)) platform::open_sealed_file(sealed, plain);
    } catch (const Failure&) {
        return false;
    }
    fs::remove(sealed, error);
    return true;
}

// Threads that can still be read, by their transcripts.
std::unordered_set<std::string> readable_threads(const fs::path& home) {
    std::unordered_set<std::string> threads;
    std::error_code error;
    for (fs::recursive_directory_iterator at{home / "sessions", error}, end; !error && at != end;
         at.increment(error)) {
        if (auto id = store::session_in(at->path().filename().native())) threads.insert(std::move(*id));
    }
    return threads;
}

std::vector<std::string> texts(store::Connection& db, const std::string& question) {
    std::vector<std::string> all;
    store::Rows rows = db.query(question);
    while (rows.next())
        all.push_back(rows.text_copy(0));
    return all;
}

bool has_column(store::Connection& db, const std::string& table, const char* column) {
    return db.query("SELECT 1 FROM pragma_table_info(?1) WHERE name=?2", table, column).next();
}

void forget_history(store::Connection& db, const std::unordered_set<std::string>& kept) {
    for (const std::string& table : texts(db, "SELECT name FROM sqlite_master WHERE type='table'")) {
        if (!has_column(db, table, "thread_id")) continue;
        for (const std::string& thread :
             texts(db, "SELECT DISTINCT thread_id FROM " + store::in_quotes(table)))
            if (!kept.contains(thread))
                db.run("DELETE FROM " + store::in_quotes(table) + " WHERE thread_id=?1", thread);
    }
}

void forget_titles(store::Connection& db, const std::unordered_set<std::string>& kept) {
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

// Codex keeps what was said, and titles made of it, also in databases.
void prune_codex(const fs::path& home) {
    const std::unordered_set<std::string> kept = readable_threads(home);
    for (const fs::path& file : base::entries_of(home)) {
        const std::string name = file.filename();
        const bool is_history = name.starts_with("thread_history");
        if (!name.ends_with(".sqlite") || !(is_history || name.starts_with("state_"))) continue;
        try {
            store::Connection db{file, store::Connection::read_write};
            db.run("PRAGMA busy_timeout=2000");
            db.run("PRAGMA secure_delete=1");
            db.run("PRAGMA trusted_schema=1");  // its indexes look into JSON
            {
                store::Savepoint savepoint{db, "forget"};
                (is_history ? forget_history : forget_titles)(db, kept);
                savepoint.release();
            }
            db.run("PRAGMA wal_checkpoint(TRUNCATE)");
        } catch (const Failure&) {
            // The program is using it. The next turn's end does it.
        }
    }
}

void remove_job_folder(const KeptSession& session) {
    constexpr std::size_t length = 8;
    const std::string_view name = std::string_view{session.id}.substr(0, length);
    std::error_code error;
    if (name.size() == length && name.find('-') == std::string_view::npos && is_session_id(name))
        fs::remove_all(session.home / "jobs" / name, error);
}

}  // namespace

void begin_to_put_away(const KeptSession& session) {
    const std::lock_guard held{mutex};
    under_way.insert(session.id);
}

void put_away(const KeptSession& session) {
    try {
        if (session.method == "claude-code") remove_job_folder(session);
        for (const fs::path& file : files_of(session))
            if (!is_sealed(file)) seal_away(file);
        if (session.method == "codex") prune_codex(session.home);
    } catch (const std::exception&) {
        // The next turn's end does the rest.
    }
    const std::lock_guard held{mutex};
    if (const auto found = under_way.find(session.id); found != under_way.end()) under_way.erase(found);
    changed.notify_all();
}

base::Background::Work put_away_left(const fs::path& profile_folder) {
    std::vector<KeptSession> left;
    for (const fs::path& home : base::entries_of(profile_folder / "profiles")) {
        remove_codex_servers(home);  // of runs that were cut off
        for (const AgentProgram& program : agent_programs()) {
            remove_half_sessions(home, program.method.name);
            for (std::string& id : readable_sessions(home, program.method.name)) {
                left.push_back({home, program.method.name, std::move(id)});
                begin_to_put_away(left.back());
            }
        }
    }
    return [left = std::move(left)](const std::stop_token&) {
        for (const KeptSession& session : left)
            put_away(session);
    };
}

void wait_until_put_away(const std::string& session) {
    std::unique_lock held{mutex};
    changed.wait(held, [&] { return !under_way.contains(session); });
}

bool bring_back(const KeptSession& session) {
    wait_until_put_away(session.id);
    bool is_readable = false;
    for (const fs::path& file : files_of(session)) {
        const fs::path plain = is_sealed(file) ? fs::path{file}.replace_extension() : file;
        if (is_sealed(file) && !open_again(file, plain)) return false;
        is_readable = is_readable || plain.extension() == ".jsonl";
    }
    return is_readable;
}

}  // namespace providers
