#include "promotion/publishing/run_media.h"

#include <algorithm>

#include "agents/sent_files.h"
#include "base/failure.h"
#include "promotion/media_files.h"
#include "store/records.h"
#include "store/task_members.h"

namespace publishing {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Table;

bool is_among(const Json& files, const fs::path& file) {
    return std::ranges::any_of(files, [&](const Json& entry) {
        std::error_code error;
        return fs::equivalent(base::text(entry, "path"), file, error);
    });
}

// Whether the file is a library copy that the run may use. It is named after its record.
bool is_granted_copy(const store::Profile& profile, const Json& task, const fs::path& file) {
    const auto db = profile.workspace.lock();
    const store::Record copy = load_record(*db, store::Table::attachments, file.stem().string());
    return promotion::asset_granted_to_run(*db, task, copy) &&
           promotion::check_media_asset_path(profile.folder, *copy) == file;
}

// Whether the file will be deleted: chat files with the chat, a work copy once its changes are applied.
bool will_be_deleted(const store::Profile& profile, const Json& task, const fs::path& file) {
    std::error_code error;
    const fs::path chats = fs::canonical(profile.folder / "attachments", error);
    const auto copy = base::optional_text(task, store::task::work_copy);
    return (!error && base::is_inside(file, chats)) || (copy && base::is_inside(file, *copy));
}

// Returns the task's project, or the only one that exists, since users with a single project never select it.
std::string project_of(Connection& db, const Json& task) {
    const std::string own_project{base::text(task, "projectId")};
    const std::vector<std::string> all =
        own_project.empty() ? find_ids(db, Table::projects, {}) : std::vector{own_project};
    return all.size() == 1 ? all.front() : "";
}

// Returns the library copy that the run already has of this file, from the chat or for another post.
fs::path find_copy(Connection& db, const std::string& project, const Json& task, const fs::path& file) {
    for (const store::Record& copy : promotion::project_copies(db, project))
        if (base::member(*copy, "runId") == task["id"] &&
            base::text_equals(*copy, "name", file.filename().string()) &&
            base::integer(*copy, "bytes") == static_cast<std::int64_t>(fs::file_size(file)))
            return base::text(*copy, "path");
    return {};
}

// Copies the file into the library if it will be deleted, because the post may go out much later.
fs::path preserve(const store::Profile& profile, const Json& task, const fs::path& file) {
    if (!will_be_deleted(profile, task, file)) return file;
    try {
        std::string project;
        {
            const auto db = profile.workspace.lock();
            project = project_of(*db, task);
            if (fs::path copy = find_copy(*db, project, task, file); !copy.empty()) return copy;
        }
        const Json imported = promotion::import_selected_media(profile, project, file, task["id"]);
        return fs::path{base::text(imported, "path")};
    } catch (const std::exception&) {
        return file;  // the library is full; the post may still go out in time
    }
}

}  // namespace

std::optional<fs::path> find_run_media(const store::Profile& profile, const Json& task,
                                       const std::string& path) {
    std::error_code error;
    const fs::path file = fs::path{path}.is_absolute() ? fs::canonical(path, error) : fs::path{};
    if (file.empty() || error) return std::nullopt;
    try {
        if (is_among(base::array(task, "attachments"), file) ||
            is_among(base::array(task, "generatedImages"), file))
            return preserve(profile, task, file);
        if (is_granted_copy(profile, task, file)) return file;
        return preserve(profile, task, agents::check_sent_file(profile.folder, task, path));
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace publishing
