#include "providers/acp/session_cleanup.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/program_home.h"
#include "store/connection.h"

namespace providers::acp {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t min_id_length = 16;  // a shorter one could be part of any name
constexpr int max_depth = 4;
constexpr std::size_t max_marker_bytes = 16 << 10;
constexpr std::uintmax_t max_vacuum_bytes = 100 << 20;

// Folders in which programs store sessions: their home, or one below it.
constexpr struct {
    std::string_view program;
    platform::ProgramHome home;
    std::string_view below;
} session_homes[] = {
    {"claude", platform::claude_home, ""},
    {"codex", platform::codex_home, ""},
    {"gemini", platform::gemini_home, ".gemini"},
    {"opencode", platform::opencode_home, "opencode"},
    {"qwen", platform::qwen_home, ""},
};

std::optional<fs::path> folder_of(std::string_view program, const platform::Environment& environment) {
    for (const auto& entry : session_homes) {
        if (program.find(entry.program) == std::string_view::npos) continue;
        const auto named = environment.find(entry.home.variable);
        const bool is_usual = named == environment.end() || named->second.empty();
        const fs::path home =
            is_usual ? platform::home_folder() / entry.home.default_folder : fs::path{named->second};
        return entry.below.empty() ? home : home / entry.below;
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
        if (fits || at.depth() == max_depth) at.disable_recursion_pending();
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
            deletions.push_back("DELETE FROM " + store::quote_identifier(rows.text(0)) + " WHERE " +
                                store::quote_identifier(rows.text(1)) + "=?1");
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
bool delete_from_database(const fs::path& file, const std::string& session, bool was_tried) {
    store::Connection db{file, store::Connection::read_write};
    db.run("PRAGMA busy_timeout=2000");
    db.run("PRAGMA secure_delete=1");
    db.run("PRAGMA trusted_schema=1");  // indexes use JSON functions
    try {
        if (!delete_rows(db, session) && !was_tried) return true;
        if (fs::file_size(file) <= max_vacuum_bytes) db.run("VACUUM");
        store::Rows outcome = db.query("PRAGMA wal_checkpoint(TRUNCATE)");
        return outcome.next() && outcome.integer(0) == 0;
    } catch (const Failure&) {
        const int error = sqlite3_errcode(db.handle());
        if (error == SQLITE_BUSY || error == SQLITE_LOCKED) return false;
        throw;
    }
}

bool delete_session(const fs::path& folder, const std::string& session, bool was_tried) {
    std::error_code ignored;
    for (const fs::path& path : files_of(folder, session))
        fs::remove_all(path, ignored);
    bool all = true;
    for (const fs::path& file : base::entries_of(folder)) {
        if (file.extension() != ".sqlite" && file.extension() != ".db") continue;
        try {
            all = delete_from_database(file, session, was_tried) && all;
        } catch (const Failure&) {
            // Ignored: a file that can't be opened stays as it is.
        }
    }
    return all;
}

bool is_session(std::string_view id) {
    return base::is_plain_id(id) && id.size() >= min_id_length && id.size() <= 100;
}

fs::path markers_folder(const fs::path& profile_folder) {
    return profile_folder / "open-talks";
}

// Removes the marked session, then the marker. If something is in use, the marker stays for the next start.
void delete_marked_session(const fs::path& marker, bool was_tried) {
    try {
        const std::string session = marker.filename();
        if (is_session(session) &&
            !delete_session(base::read_file(marker, max_marker_bytes, false), session, was_tried))
            return;
    } catch (const std::exception&) {
        // The marker is incomplete and can be removed.
    }
    std::error_code ignored;
    fs::remove(marker, ignored);
}

}  // namespace

void schedule_session_cleanup(Run& run, std::string_view program, const platform::Environment& environment,
                              const std::string& session) {
    const auto folder = folder_of(program, environment);
    if (!folder || !is_session(session)) return;
    const fs::path markers = markers_folder(run.profile().folder);
    base::or_fail("Cannot prepare the agent's folder", [&] {
        base::make_private_folder(markers);
        base::write_file(markers / session, folder->string());
    });
    run.defer([marker = markers / session] { delete_marked_session(marker, false); });
}

base::Background::Work clean_up_interrupted_sessions(const fs::path& profile_folder) {
    return [markers = base::entries_of(markers_folder(profile_folder))](const std::stop_token&) {
        for (const fs::path& marker : markers)
            delete_marked_session(marker, true);
    };
}

}  // namespace providers::acp
