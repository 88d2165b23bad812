#include "runs/folder_commands.h"

#include <algorithm>
#include <sys/stat.h>
#include <unordered_set>

#include "base/failure.h"
#include "base/json.h"
#include "base/required_text.h"
#include "base/text.h"
#include "base/time.h"
#include "folders/developer_tools.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"
#include "runs/changes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_names = 500;

Json load_task(store::Profile& profile, const std::string& id) {
    auto db = profile.workspace.lock();
    const auto record = store::load_record_strict(*db, store::Table::tasks, id);
    if (!record) throw Failure{"Task not found"};
    return *record;
}

// Changes only these members, since the task may have changed while git was running.
Json change_task(store::Profile& profile, const std::string& id, const Json& changes) {
    auto db = profile.workspace.lock();
    const auto record = store::load_record_strict(*db, store::Table::tasks, id);
    if (!record) throw Failure{"Task not found"};
    Json task = *record;
    task.merge_patch(changes);
    store::save_record(*db, store::Table::tasks, task);
    return task;
}

// Throws if the folder was moved or renamed. Creating it again would result in a second project.
void require_folder(const std::string& folder) {
    std::error_code error;
    if (!fs::exists(folder, error)) throw Failure{folder + " is no longer there; nothing was changed"};
}

bool removed_everything(const Json& task) {
    const Json& changes = base::array(task, "changes");
    return std::ranges::all_of(changes,
                               [](const Json& file) { return base::text_equals(file, "status", "D"); });
}

Json apply_copy(store::Profile& profile, const std::string& id, const Json& task, const std::string& copy) {
    const auto checkpoint =
        base::required_text(task, store::task::restore_point, "This run has no restore point");
    const auto folder = base::required_text(task, store::task::work_folder, "Missing work folder");
    require_folder(folder);
    // An interrupted attempt may have changed files already. Undo goes back to the state before the first
    // attempt.
    auto before = base::optional_text(task, "mergeCheckpoint");
    const auto save_restore_point = [&](const std::string& safety_point) {
        if (before) return;
        before = safety_point;
        change_task(profile, id, {{"mergeCheckpoint", safety_point}});
    };
    const auto applied =
        restore_points::apply_work_copy_changes(profile.folder, folder, checkpoint, copy, save_restore_point);
    return {{store::task::restore_point, *before},
            {"mergeCheckpoint", nullptr},
            {"merged", true},
            {"mergedFiles", applied.files}};
}

// Reverts an interrupted attempt to apply the changes, so that nothing of the run stays in the folder.
Json discard_copy(const store::Profile& profile, const Json& task, const std::string& copy) {
    std::error_code error;
    const auto before = base::optional_text(task, "mergeCheckpoint");
    if (before && fs::exists(copy, error)) {
        const auto checkpoint =
            base::required_text(task, store::task::restore_point, "This run has no restore point");
        const auto folder = base::required_text(task, store::task::work_folder, "Missing work folder");
        restore_points::revert_interrupted_apply(profile.folder, folder, checkpoint, copy, *before);
    }
    return {{"discarded", true}, {"mergeCheckpoint", nullptr}};
}

void check_can_restore(const Json& task, bool undo) {
    const auto& reverted = base::member(task, "reverted");
    const bool is_reverted = reverted.is_boolean() && reverted.get<bool>();
    if (!store::may_change_files(store::rights_of_run(task)) || is_reverted != undo) {
        throw Failure{"This run has no matching folder restore to undo"};
    }
    if (base::member(task, store::task::work_copy).is_string() && !base::flag(task, "merged")) {
        throw Failure{"This run worked in a copy; its changes were never applied to the folder"};
    }
}

std::string restore_point_for(const Json& task, bool undo) {
    return base::required_text(task, undo ? "undoRevertCheckpoint" : store::task::restore_point,
                               "This run has no restore point");
}

// Returns when the folder was last changed by the run, or by the user's decision about it.
std::int64_t last_changed_at(const Json& task) {
    std::int64_t at = 0;
    for (const char* const member : {"finishedAt", changes_listed_at, "mergedAt", "revertedAt"})
        at = std::max(at, base::integer(task, member));
    return at;
}

bool was_changed_after(const fs::path& file, std::int64_t time) {
    struct stat status {};
    return ::lstat(file.c_str(), &status) == 0 && status.st_mtim.tv_sec > time;
}

Json list_names(const std::vector<std::string>& paths) {
    Json names = Json::array();
    for (const std::string& path : paths) {
        if (names.size() == max_names) break;
        names.push_back(base::valid_utf8(path));
    }
    return names;
}

}  // namespace

Json merge_run(store::Profile& profile, const std::string& id, bool apply) {
    const auto work = profile.active.try_begin("merge:" + id);
    if (!work) throw Failure{"These changes are already being applied"};
    const Json task = load_task(profile, id);
    const auto copy = base::required_text(task, store::task::work_copy, "This run has no work copy");
    if (!base::flag(task, "pendingMerge")) throw Failure{"This run has no changes waiting"};

    Json changes = apply ? apply_copy(profile, id, task, copy) : discard_copy(profile, task, copy);
    changes["pendingMerge"] = false;
    changes["changesError"] = nullptr;
    changes["mergedAt"] = base::now_seconds();
    Json merged = change_task(profile, id, changes);
    // Only now: until the task is saved, the copy is all that is left of the run's work.
    restore_points::remove_run_work_copy(copy);
    return merged;
}

Json preview_revert(store::Profile& profile, const std::string& id, bool undo) {
    const Json task = load_task(profile, id);
    check_can_restore(task, undo);
    const fs::path folder = base::required_text(task, store::task::work_folder, "Missing work folder");
    const auto changes =
        restore_points::list_restore_point_changes(profile.folder, folder, restore_point_for(task, undo));
    std::unordered_set<std::string> changed_by_run;
    for (const Json& file : base::array(task, "changes"))
        changed_by_run.emplace(base::text(file, "path"));
    const std::int64_t changed_at = last_changed_at(task);
    // Without a list of the changes, only the modification time tells whether a file was changed later.
    const bool is_list_known = !undo && !task.contains("changesError");
    std::vector<std::string> later;
    for (const auto& [status, path] : changes.files) {
        const bool is_of_others = is_list_known && !changed_by_run.contains(base::valid_utf8(path));
        if (is_of_others || was_changed_after(folder / path, changed_at)) later.push_back(path);
    }
    return {{"count", later.size()},
            {"files", list_names(later)},
            {"authors", later.empty() ? Json::object()
                                      : folders::commit_authors_since(profile.folder, folder, changed_at)}};
}

Json revert_run(store::Profile& profile, const std::string& id, bool undo) {
    const auto work = profile.active.begin_exclusive("restore:" + id);
    if (!work) throw Failure{"Wait until running tasks and imports finish"};
    const Json task = load_task(profile, id);
    check_can_restore(task, undo);
    const auto target = restore_point_for(task, undo);
    const auto folder = base::required_text(task, store::task::work_folder, "Missing work folder");
    if (!removed_everything(task)) require_folder(folder);

    // As in apply_copy(), undo goes back to the state before the first attempt.
    auto before = base::optional_text(task, "revertCheckpoint");
    const auto save_restore_point = [&](const std::string& safety_point) {
        if (!before) before = safety_point;
        Json changes{{"lastRestoreCheckpoint", safety_point}, {"revertCheckpoint", *before}};
        if (!undo) changes["undoRevertCheckpoint"] = *before;
        change_task(profile, id, changes);
    };
    try {
        const auto restored = restore_points::restore_folder_to_restore_point(profile.folder, folder, target,
                                                                              save_restore_point);
        Json changes{{"revertCheckpoint", nullptr},
                     {"reverted", !undo},
                     {"revertedAt", base::now_seconds()},
                     {"revertedFiles", restored.files},
                     {"revertedNames", list_names(restored.paths)}};
        // This state includes what the user did after the revert. The next revert returns to it.
        if (undo) changes[store::task::restore_point] = *before;
        return change_task(profile, id, changes);
    } catch (const Failure&) {
        throw;
    } catch (const std::exception&) {
        throw Failure{"Folder restore failed; the safety restore point was kept"};
    }
}

}  // namespace runs
