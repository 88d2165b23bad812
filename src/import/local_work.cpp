#include "import/local_work.h"

#include <algorithm>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "import/names.h"
#include "import/streams.h"
#include "platform/program_home.h"
#include "store/records.h"

namespace imports {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Table;

constexpr std::string_view codex = "codex";
constexpr std::string_view claude = "claude-code";

fs::path program_home(const platform::ProgramHome& program) {
    if (const char* const other = std::getenv("QUARN_LOCAL_WORK_HOME"))
        return fs::path{other} / program.default_folder;
    const fs::path home = platform::home_folder();
    if (home.empty()) throw Failure{"Cannot find the user folder"};
    return program.folder(home);
}

// Whether the file is a session log. Codex compresses those older than a week.
bool is_log(const fs::path& path) {
    const std::string extension = lower_extension(path.native());
    return extension == "jsonl" || (extension == "zst" && lower_extension(path.stem().native()) == "jsonl");
}

void collect_logs(const fs::path& folder, int depth, std::vector<fs::path>& logs) {
    for (const fs::path& path : base::entries_of(folder)) {
        struct stat status {};
        if (::lstat(path.c_str(), &status) != 0) continue;
        if (S_ISDIR(status.st_mode)) {
            if (depth > 0) collect_logs(path, depth - 1, logs);
        } else if (S_ISREG(status.st_mode) && is_log(path)) {
            logs.push_back(path);
        }
    }
}

std::string trim_trailing_slashes(std::string folder) {
    while (folder.size() > 1 && folder.ends_with('/'))
        folder.pop_back();
    return folder;
}

std::string parse_folder(std::string_view line, std::string_view source) {
    const std::optional<Json> value = base::parse_json(line);
    if (!value) return {};
    return std::string{base::text(source == codex ? base::member(*value, "payload") : *value, "cwd")};
}

// Returns the agent's working folder, which is in one of the first lines, empty if not found. Reads no more
// of the log than necessary.
std::string folder_of(const fs::path& log, std::string_view source) {
    constexpr std::size_t max_bytes = 4 << 20;
    constexpr int max_lines = 20;
    Stream stream = file_stream(open_file(log, "", "").file);
    if (lower_extension(log.native()) == "zst") stream = archives::module().unpack_zstd(std::move(stream));
    std::string text;
    std::size_t begin = 0;
    std::string piece(64 * 1024, '\0');
    for (int lines = 0; lines < max_lines;) {
        const std::size_t end = text.find('\n', begin);
        if (end == std::string::npos && text.size() < max_bytes) {
            const std::size_t count = stream(piece.data(), piece.size());
            text.append(piece, 0, count);
            if (count > 0) continue;
        }
        std::string folder = parse_folder(std::string_view{text}.substr(begin, end - begin), source);
        if (!folder.empty()) return trim_trailing_slashes(std::move(folder));
        if (end == std::string::npos) break;
        begin = end + 1;
        ++lines;
    }
    return {};
}

void group_by_folder(std::map<std::string, LocalWork>& work, const std::vector<fs::path>& logs,
                     std::string_view source) {
    for (const fs::path& log : logs) {
        try {
            const std::string folder = folder_of(log, source);
            if (folder.empty()) continue;
            LocalWork& entry = work[folder];
            entry.folder = folder;
            entry.logs[std::string{source}].push_back(log);
            struct stat status {};
            if (::stat(log.c_str(), &status) == 0)
                entry.last = std::max<std::int64_t>(entry.last, status.st_mtim.tv_sec);
        } catch (const Failure&) {
            // Skip an unreadable log; the others can still be imported.
        }
    }
}

store::Record find_project_of_folder(Connection& db, const std::string& folder) {
    for (const store::Record& project : load_records(db, Table::projects)) {
        const std::string project_folder = trim_trailing_slashes(std::string{base::text(*project, "folder")});
        if (!project_folder.empty() && project_folder == folder) return project;
    }
    return nullptr;
}

std::size_t count_logs(const LocalWork& work, std::string_view source) {
    const auto found = work.logs.find(std::string{source});
    return found == work.logs.end() ? 0 : found->second.size();
}

// Returns all folders with session logs, latest first.
std::vector<LocalWork> find_local_work() {
    const fs::path codex_home = program_home(platform::codex_home);
    std::vector<fs::path> codex_logs;
    collect_logs(codex_home / "sessions", 6, codex_logs);
    collect_logs(codex_home / "archived_sessions", 6, codex_logs);
    std::vector<fs::path> claude_logs;
    collect_logs(program_home(platform::claude_home) / "projects", 1, claude_logs);
    std::map<std::string, LocalWork> work;
    group_by_folder(work, codex_logs, codex);
    group_by_folder(work, claude_logs, claude);
    std::vector<LocalWork> found;
    for (auto& [folder, entry] : work)
        found.push_back(std::move(entry));
    std::ranges::stable_sort(found, std::greater{}, &LocalWork::last);
    return found;
}

}  // namespace

std::string LocalWork::name() const {
    const std::string folder_name = fs::path{folder}.filename().string();
    return folder_name.empty() ? folder : folder_name;
}

LocalWork load_local_work(const std::string& folder) {
    std::vector<LocalWork> all = find_local_work();
    const auto found = std::ranges::find(all, folder, &LocalWork::folder);
    if (found == all.end()) throw Failure{"This folder has no sessions any more"};
    return std::move(*found);
}

Json list_local_work(store::Workspace& workspace) {
    const std::vector<LocalWork> all = find_local_work();
    Json list = Json::array();
    const auto db = workspace.lock();
    for (const LocalWork& work : all) {
        std::error_code error;
        const store::Record project = find_project_of_folder(*db, work.folder);
        list.push_back({{"folder", work.folder},
                        {"name", work.name()},
                        {"exists", fs::symlink_status(work.folder, error).type() == fs::file_type::directory},
                        {"codex", count_logs(work, codex)},
                        {"claude", count_logs(work, claude)},
                        {"last", work.last},
                        {"project", project ? base::member(*project, "name") : Json()}});
    }
    return list;
}

std::pair<std::string, bool> find_or_create_project(store::Workspace& workspace, const LocalWork& work,
                                                    const std::string& name) {
    const auto db = workspace.lock();
    if (const store::Record known = find_project_of_folder(*db, work.folder))
        return {std::string{base::text(*known, "id")}, false};
    const std::string_view requested_name = base::trim(name);
    const std::string id = base::new_uuid();
    save_record(*db, Table::projects,
                {{"id", id},
                 {"name", requested_name.empty() ? work.name() : std::string{requested_name}},
                 {"description", ""},
                 {"folder", work.folder},
                 {"instructions", ""}});
    return {id, true};
}

}  // namespace imports
