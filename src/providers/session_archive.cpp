#include "providers/session_archive.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>
#include <vector>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/seal_file.h"
#include "providers/agent_jobs.h"
#include "providers/agent_programs.h"
#include "providers/codex/setup.h"
#include "providers/sessions.h"
#include "store/session_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

std::mutex mutex;
std::condition_variable changed;
std::multiset<std::string> archiving;

bool is_archived(const fs::path& file) {
    return file.native().ends_with(store::archived_extension);
}

// Returns the session's files, without symlinks.
std::vector<fs::path> files_of(const StoredSession& session) {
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

void archive_file(const fs::path& file) {
    const fs::path sealed = file.string() + std::string{store::archived_extension};
    std::error_code error;
    try {
        platform::seal_file(file, sealed);
    } catch (const Failure&) {
        fs::remove(sealed, error);  // better to lose the session than to leave it readable
    }
    fs::remove(file, error);
}

// Unseals a transcript. If an interruption has left both files, the plain one is complete and the program may
// have continued it, so it is kept.
bool restore_file(const fs::path& sealed, const fs::path& plain) {
    std::error_code error;
    try {
        if (!fs::exists(plain, error)) platform::open_sealed_file(sealed, plain);
    } catch (const Failure&) {
        return false;
    }
    fs::remove(sealed, error);
    return true;
}

}  // namespace

void begin_archiving(const StoredSession& session) {
    const std::lock_guard lock{mutex};
    archiving.insert(session.id);
}

void archive_session(const StoredSession& session) {
    try {
        for (const fs::path& file : files_of(session))
            if (!is_archived(file)) archive_file(file);
        const AgentProgram* const program = find_agent_program(session.method);
        if (program && program->delete_session_data) program->delete_session_data(session.home, session.id);
    } catch (const std::exception&) {
        // Ignored: the end of the next turn seals the rest.
    }
    const std::lock_guard lock{mutex};
    if (const auto found = archiving.find(session.id); found != archiving.end()) archiving.erase(found);
    changed.notify_all();
}

base::Background::Work archive_leftover_sessions(const fs::path& profile_folder) {
    std::vector<StoredSession> leftover;
    for (const fs::path& home : base::entries_of(profile_folder / "profiles")) {
        remove_codex_servers(home);  // left by interrupted runs
        for (const AgentProgram& program : agent_programs()) {
            remove_unfinished_session_files(home, program.method.name);
            for (std::string& id : readable_sessions(home, program.method.name)) {
                leftover.push_back({home, program.method.name, std::move(id)});
                begin_archiving(leftover.back());
            }
        }
    }
    return [leftover = std::move(leftover)](const std::stop_token&) {
        for (const StoredSession& session : leftover)
            archive_session(session);
    };
}

void wait_until_archived(const std::string& session) {
    std::unique_lock lock{mutex};
    changed.wait(lock, [&] { return !archiving.contains(session); });
}

bool restore_session(const StoredSession& session) {
    wait_until_archived(session.id);
    bool is_readable = false;
    for (const fs::path& file : files_of(session)) {
        const fs::path plain = is_archived(file) ? fs::path{file}.replace_extension() : file;
        if (is_archived(file) && !restore_file(file, plain)) return false;
        is_readable = is_readable || plain.extension() == ".jsonl";
    }
    return is_readable;
}

}  // namespace providers
