#include "providers/acp/kept_talks.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/program_home.h"
#include "store/connection.h"

namespace providers::acp {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t shortest_id = 16;  // a shorter one could be part of any name
constexpr int deepest = 4;
constexpr std::size_t longest_note = 16 << 10;
constexpr std::uintmax_t largest_written_anew = 100 << 20;

// Folders in which programs store sessions: their home, or one below it.
constexpr struct {
    std::string_view program;
    platform::ProgramHome home;
    std::string_view below;
} places[] = {
    {"claude", platform::claude_home, ""},
    {"codex", platform::codex_home, ""},
    {"gemini", platform::gemini_home, ".gemini"},
    {"opencode", platform::opencode_home, "opencode"},
    {"qwen", platform::qwen_home, ""},
};

std::optional<fs::path> folder_of(std::string_view program, const platform::Environment& environment) {
    for (const auto& place : places) {
        if (program.find(place.program) == std::string_view::npos) continue;
        const auto named = environment.find(place.home.variable);
        const bool is_usual = named == environment.end() || named->second.empty();
        const fs::path home = is_usual ? platform::home_folder() / place.home.usual : fs::path{named->second};
        return place.below.empty() ? home : home / place.below;
    }
    return std::nullopt;
}

// Whether the file belongs to the session. Some names contain only the beginning of its id:
// "session-2027-01-01T05-33-ef9acee9.jsonl", "jobs/ef9acee9".
bool is_named_after(std::string_view name, std::string_view session) {
    const std::string_view beginning = session.substr(0, 8);
    return name.find(session) != std::string_view::npos || name == beginning ||
           (name.starts_with("session-") && name.find("-" + std::string{beginning} + ".") != name.npos);
}

std::vector<fs::path> files_of(const fs::path& folder, std::string_view session) {
    std::vector<fs::path> found;
    std::error_code error;
    fs::recursive_directory_iterator at{folder, fs::directory_options::skip_permission_denied, error};
    for (; !error && at != fs::recursive_directory_iterator{}; at.increment(error)) {
        const bool fits = is_named_after(at->path().filename().native(), session);
        if (fits) found.push_back(at->path());
        if (fits || at.depth() == deepest) at.disable_recursion_pending();
    }
    return found;
}

// Deletes all rows that name the session. Returns whether there were any.
bool delete_rows(store::Connection& db, const std::string& session) {
    std::vector<std::string> deletions;
    {
        store::Rows rows = db.query(
            "SELECT m.name,c.name FROM sqlite_master m,pragma_table_info(m.name) c WHERE m.type='table' AND "
            "c.name IN ('id','thread_id','session_id','aggregate_id')");
        while (rows.next())
            deletions.push_back("DELETE FROM " + store::in_quotes(rows.text(0)) + " WHERE " +
                                store::in_quotes(rows.text(1)) + "=?1");
    }
    store::Savepoint savepoint{db, "forget"};
    bool any = false;
    for (const std::string& deletion : deletions) {
        db.run(deletion, session);
        any = any || db.changed_rows() > 0;
    }
    savepoint.release();
    return any;
}

// Deletes the session from a database of the program. VACUUM then rewrites the file, because text that the
// program itself has deleted stays readable in freed parts. The user's own sessions wait for VACUUM and fail
// after some seconds, so large files are not rewritten. Returns false if the database is in use.
bool forget_in(const fs::path& file, const std::string& session, bool was_tried) {
    store::Connection db{file, store::Connection::read_write};
    db.run("PRAGMA busy_timeout=2000");
    db.run("PRAGMA secure_delete=1");
    db.run("PRAGMA trusted_schema=1");  // indexes use JSON functions
    try {
        if (!delete_rows(db, session) && !was_tried) return true;
        if (fs::file_size(file) <= largest_written_anew) db.run("VACUUM");
        store::Rows outcome = db.query("PRAGMA wal_checkpoint(TRUNCATE)");
        return outcome.next() && outcome.integer(0) == 0;
    } catch (const Failure&) {
        const int error = sqlite3_errcode(db.handle());
        if (error == SQLITE_BUSY || error == SQLITE_LOCKED) return false;
        throw;
    }
}

bool forget(const fs::path& folder, const std::string& session, bool was_tried) {
    std::error_code ignored;
    for (const fs::path& path : files_of(folder, session))
        fs::remove_all(path, ignored);
    bool all = true;
    for (const fs::path& file : base::entries_of(folder)) {
        if (file.extension() != ".sqlite" && file.extension() != ".db") continue;
        try {
            all = forget_in(file, session, was_tried) && all;
        } catch (const Failure&) {
            // Ignored: a file that can't be opened stays as it is.
        }
    }
    return all;
}

bool is_session(std::string_view id) {
    return base::is_plain_id(id) && id.size() >= shortest_id && id.size() <= 100;
}

fs::path notes_in(const fs::path& profile_folder) {
    return profile_folder / "open-talks";
}

// Removes the noted session, then the note. If something is in use, the note stays for the next start.
void forget_noted(const fs::path& note, bool was_tried) {
    try {
        const std::string session = note.filename();
        if (is_session(session) && !forget(base::read_file(note, longest_note, false), session, was_tried))
            return;
    } catch (const std::exception&) {
        // The note is incomplete and can be removed.
    }
    std::error_code ignored;
    fs::remove(note, ignored);
}

}  // namespace

void forget_talk_later(Run& run, std::string_view program, const platform::Environment& environment,
                       const std::string& session) {
    const auto folder = folder_of(program, environment);
    if (!folder || !is_session(session)) return;
    const fs::path notes = notes_in(run.profile().folder);
    base::or_say("Cannot prepare the agent's folder", [&] {
        base::make_private_folder(notes);
        base::write_file(notes / session, folder->string());
    });
    run.do_later([note = notes / session] { forget_noted(note, false); });
}

base::Background::Work forget_left_talks(const fs::path& profile_folder) {
    return [notes = base::entries_of(notes_in(profile_folder))](const std::stop_token&) {
        for (const fs::path& note : notes)
            forget_noted(note, true);
    };
}

}  // namespace providers::acp
