#include "promotion/publishing/media_of_run.h"

#include <algorithm>

#include "agents/sent_files.h"
#include "base/failure.h"
#include "promotion/media_files.h"
#include "store/records.h"
#include "store/task_members.h"

namespace publishing {

namespace {

namespace fs = std::filesystem;

bool is_among(const Json& files, const fs::path& file) {
    return std::ranges::any_of(files, [&](const Json& entry) {
        std::error_code error;
        return fs::equivalent(base::text(entry, "path"), file, error);
    });
}

// A copy's file is named like its record.
bool is_granted_copy(const store::Profile& profile, const Json& task, const fs::path& file) {
    const auto db = profile.workspace.lock();
    const store::Record copy = load_record(*db, store::Table::attachments, file.stem().string());
    return promotion::asset_granted_to_run(*db, task, copy) &&
           promotion::check_media_asset_path(profile.folder, *copy) == file;
}

// An agent's own copy of a folder goes when its changes are taken over, and the post goes out later.
fs::path keep(const store::Profile& profile, const Json& task, const fs::path& file) {
    const auto copy = base::optional_text(task, store::task::work_copy);
    if (!copy || !base::is_inside(file, *copy)) return file;
    try {
        const std::string project{base::text(task, "projectId")};
        const Json kept = promotion::import_selected_media(profile, project, file, task["id"]);
        return fs::path{base::text(kept, "path")};
    } catch (const Failure&) {
        return file;  // a full library; the post may well go out before
    }
}

}  // namespace

std::optional<fs::path> find_media_of_run(const store::Profile& profile, const Json& task,
                                          const std::string& path) {
    std::error_code error;
    const fs::path file = fs::path{path}.is_absolute() ? fs::canonical(path, error) : fs::path{};
    if (file.empty() || error) return std::nullopt;
    try {
        if (is_among(base::array(task, "attachments"), file) ||
            is_among(base::array(task, "generatedImages"), file) || is_granted_copy(profile, task, file))
            return file;
        return keep(profile, task, agents::check_sent_file(profile.folder, task, path));
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace publishing
