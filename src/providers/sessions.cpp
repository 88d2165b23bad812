#include "providers/sessions.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"
#include "store/records.h"
#include "store/session_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::int64_t max_pause = 1800;  // seconds
constexpr std::int64_t max_turns = 200;
constexpr std::int64_t max_context_tokens = 120'000;
constexpr int listing_depth = 4;

// Visits entries recursively. Symlinks are visited, but not followed.
template <class Visit>
void visit_entries(const fs::path& folder, int depth, const Visit& visit) {
    for (const fs::path& entry : base::entries_of(folder)) {
        visit(entry);
        std::error_code error;
        if (depth > 0 && fs::is_directory(fs::symlink_status(entry, error)))
            visit_entries(entry, depth - 1, visit);
    }
}

// Visits the entries of all sessions that the program has in this home.
template <class Visit>
void visit_sessions(const fs::path& home, const AgentProgram* program, const Visit& visit) {
    if (program && !program->session_folder.empty())
        visit_entries(home / program->session_folder, listing_depth, visit);
}

void remove_quietly(const std::vector<fs::path>& paths) {
    std::error_code ignored;
    for (const fs::path& path : paths)
        fs::remove_all(path, ignored);
}

// Returns a non-negative integer of the row, otherwise `fallback`.
std::int64_t count(const Json& row, std::string_view key, std::int64_t fallback) {
    const Json& value = base::member(row, key);
    return value.is_number_integer() && value >= 0 ? value.get<std::int64_t>() : fallback;
}

}  // namespace

std::string session_row_id(std::string_view conversation) {
    return "cli-session:" + std::string{conversation};
}

bool is_session_id(std::string_view text) {
    const auto fits = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    };
    return !text.empty() && text.size() <= 80 && std::ranges::all_of(text, fits);
}

bool is_resumable(const Json& row, std::int64_t now) {
    return row.is_object() && now - count(row, "at", 0) < max_pause && count(row, "turns", 0) < max_turns &&
           count(row, "contextTokens", 0) < max_context_tokens;
}

std::vector<fs::path> find_session_files(const fs::path& home, std::string_view method,
                                         std::string_view session) {
    std::vector<fs::path> found;
    if (!is_session_id(session)) return found;
    const AgentProgram* const program = find_agent_program(method);
    visit_sessions(home, program, [&](const fs::path& entry) {
        if (store::is_file_of_session(entry.filename().native(), session, program->session_files))
            found.push_back(entry);
    });
    return found;
}

std::vector<std::string> readable_sessions(const fs::path& home, std::string_view method) {
    std::vector<std::string> found;
    visit_sessions(home, find_agent_program(method), [&](const fs::path& entry) {
        constexpr std::size_t id_size = 36;  // Codex puts a prefix before it
        if (entry.extension() != ".jsonl") return;
        const std::string name = entry.stem();
        found.push_back(name.substr(name.size() > id_size ? name.size() - id_size : 0));
    });
    return found;
}

void delete_session(store::Profile& profile, std::string_view conversation) {
    Json row;
    try {
        const auto db = profile.workspace.lock();
        const store::Record stored =
            store::load_record(*db, store::Table::settings, session_row_id(conversation));
        if (!stored) return;
        row = *stored;
        store::force_delete_record(*db, store::Table::settings, session_row_id(conversation));
    } catch (const Failure&) {
        return;  // the session keeps its row and files
    }
    remove_session_files(profile.folder, row);
}

void remove_session_files(const fs::path& profile, const Json& row) {
    try {
        const fs::path home = agent_home(profile, {{"id", base::member(row, "account")}});
        remove_quietly(find_session_files(home, base::text(row, "method"), base::text(row, "sessionId")));
    } catch (const Failure&) {
        // The row names no valid account, so there are no files.
    }
}

void remove_unfinished_session_files(const fs::path& home, std::string_view method) {
    std::vector<fs::path> unfinished;
    visit_sessions(home, find_agent_program(method), [&](const fs::path& entry) {
        if (entry.extension() == ".part") unfinished.push_back(entry);
    });
    remove_quietly(unfinished);
}

void remove_stale_sessions(const fs::path& home, std::string_view method) {
    std::vector<fs::path> stale;
    visit_sessions(home, find_agent_program(method), [&, now = base::now_seconds()](const fs::path& entry) {
        if (!store::is_stale_session_file(entry, now)) return;
        stale.push_back(entry);
        stale.push_back(store::folder_of_session_file(entry));
    });
    remove_quietly(stale);
}

}  // namespace providers
