#include "providers/put_away.h"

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
std::multiset<std::string> under_way;

bool is_sealed(const fs::path& file) {
    return file.native().ends_with(store::put_away_ending);
}

// Returns the session's files, without symlinks.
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
        fs::remove(sealed, error);  // better to lose the session than to leave it readable
    }
    fs::remove(file, error);
}

// Unseals a transcript. If an interruption has left both files, the plain one is complete and the program may
// have continued it, so it is kept.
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

}  // namespace

void begin_to_put_away(const KeptSession& session) {
    const std::lock_guard held{mutex};
    under_way.insert(session.id);
}

void put_away(const KeptSession& session) {
    try {
        for (const fs::path& file : files_of(session))
            if (!is_sealed(file)) seal_away(file);
        const AgentProgram* const program = find_agent_program(session.method);
        if (program && program->forget_beside) program->forget_beside(session.home, session.id);
    } catch (const std::exception&) {
        // Ignored: the end of the next turn seals the rest.
    }
    const std::lock_guard held{mutex};
    if (const auto found = under_way.find(session.id); found != under_way.end()) under_way.erase(found);
    changed.notify_all();
}

base::Background::Work put_away_left(const fs::path& profile_folder) {
    std::vector<KeptSession> left;
    for (const fs::path& home : base::entries_of(profile_folder / "profiles")) {
        remove_codex_servers(home);  // left by interrupted runs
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
