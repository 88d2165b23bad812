#include "runs/changes.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "programs/autorun_paths.h"
#include "programs/isolation.h"
#include "providers/activity.h"
#include "providers/check_command.h"
#include "restore_points/work_copies.h"
#include "runs/queue.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace runs {

namespace {

namespace fs = std::filesystem;
using restore_points::Changes;

// Limit for the listed paths in bytes. A task that is too large could never be saved.
constexpr std::size_t max_listed_bytes = 4 << 20;
constexpr std::size_t bytes_per_entry = 30;
constexpr std::size_t max_lost_files = 50;

constexpr const char* changed_outside = "changedOutside";
constexpr const char* changes_unknown = "changesUnknown";
constexpr const char* is_copy_doubtful = "copyIsDoubtful";

bool has_restore_point(const Json& task) {
    return base::member(task, store::task::restore_point).is_string() &&
           base::member(task, store::task::work_folder).is_string();
}

// Whether the run's work copy is missing, for example because the run was stopped while it was being made.
bool is_work_copy_missing(const Json& task) {
    const auto copy = base::optional_text(task, store::task::work_copy);
    std::error_code error;
    return copy && !fs::exists(*copy, error);
}

Json list_lost_files(const std::vector<restore_points::Change>& lost) {
    Json listed = Json::array();
    for (const restore_points::Change& change : lost) {
        if (listed.size() == max_lost_files) break;
        listed.push_back({{"status", change.status}, {"path", base::valid_utf8(change.path)}});
    }
    return listed;
}

std::string_view working_directory(const Json& task) {
    return base::text(task, store::task::work_copy, base::text(task, store::task::work_folder));
}

// Returns files that the agent changed outside its folder. Only its steps tell them, since restore points
// cover nothing but the folder.
Json list_outside_changes(const Json& task) {
    const fs::path folder = working_directory(task);
    std::set<std::string> files;
    if (folder.empty()) return files;
    for (const Json& step : providers::stored_steps(task)) {
        const std::string_view text = base::text(step, "text");
        const std::size_t start = text.find(" /");
        if (!base::text_equals(step, "kind", "file") || base::flag(step, "failed") || start == text.npos)
            continue;
        const fs::path file = text.substr(start + 1);
        const fs::path parent = file.parent_path();  // the file itself may be deleted, or its long name cut
        std::error_code error;
        const bool is_permanent =
            fs::exists(parent, error) && !base::is_inside(parent, fs::temp_directory_path(error));
        if (is_permanent && !base::is_inside(parent, folder) && files.size() < max_lost_files)
            files.insert(file);
    }
    return files;
}

// Returns the members of the task that describe the changes.
Json describe(const Changes& changes, const Json& task) {
    Json members = Json::object();
    if (base::member(task, store::task::work_copy).is_string())
        members["pendingMerge"] = !changes.files.empty();
    if (!changes.lost.empty()) members["beyondUndo"] = list_lost_files(changes.lost);
    if (changes.files.empty()) return members;
    Json& files = members["changes"] = Json::array();
    std::size_t bytes = 0;
    for (const restore_points::Change& change : changes.files) {
        if ((bytes += change.path.size() + bytes_per_entry) > max_listed_bytes) break;
        files.push_back({{"status", change.status}, {"path", base::valid_utf8(change.path)}});
    }
    if (files.size() < changes.files.size()) members["changeCount"] = changes.files.size();
    members["diff"] = base::valid_utf8(changes.diff);
    return members;
}

// Returns the members of a task whose changes could not be listed. Those in a work copy can still be applied
// later.
Json failure_members(const std::exception& failure, const Json& task) {
    Json members{{"changesError", failure.what()}};
    std::error_code error;
    if (const auto copy = base::optional_text(task, store::task::work_copy))
        members["pendingMerge"] = fs::exists(*copy, error);
    return members;
}

Json check(const providers::Run& run, const std::string& command) {
    const Json& task = run.task();
    providers::Check check{
        .command = command,
        .folder = working_directory(task),
        .stop = run.stop(),
    };
    if (store::rights_of_run(task) != store::Rights::everything) {
        // The test command runs what the agent wrote, so it is confined to the folder like the agent.
        check.run = [&](const platform::Program& program, const platform::Limits& limits) {
            return programs::run_command(run.profile().folder,
                                         base::texts(task, store::task::allowed_programs), program, limits);
        };
    }
    Json checks = providers::run_check(check);
    checks["output"] =
        base::without_credentials(base::text(checks, "output"), base::text(task, "language", "en"));
    return checks;
}

// Lists the changes of a run that ended before this was done. A work copy of an earlier version may lack
// files that no agent deleted: if its only changes are missing files, it counts as unchanged.
Changes list_missing_changes(const fs::path& profile, const Json& task, const std::stop_token& stop) {
    const bool is_doubtful = base::flag(task, is_copy_doubtful);
    std::error_code error;
    if (is_doubtful && !fs::exists(base::text(task, store::task::work_copy), error)) return {};
    // The app may have been killed with the agent.
    programs::remove_leftover_mount_points(working_directory(task));
    Changes changes = list_changes(profile, task, stop);
    const auto is_missing = [](const restore_points::Change& change) { return change.status == "D"; };
    if (is_doubtful && std::ranges::all_of(changes.files, is_missing)) return {};
    return changes;
}

bool has_ended(const Json& task) {
    return std::ranges::count(store::ended_task_states, base::text(task, "status")) > 0;
}

void record_missing_changes_of(store::Profile& profile, const std::string& id, const std::stop_token& stop) {
    const store::Record task = store::load_record(*profile.workspace.lock(), store::Table::tasks, id);
    if (!task || !base::flag(*task, changes_unknown) || !has_ended(*task)) return;
    Json members;
    try {
        members = describe(list_missing_changes(profile.folder, *task, stop), *task);
    } catch (const std::exception& failure) {
        if (stop.stop_requested()) return;
        if (base::flag(*task, is_copy_doubtful)) return;  // its changes must not be applied unseen
        members = failure_members(failure, *task);
    }
    Json changed;
    {
        const auto db = profile.workspace.lock();
        const store::Record now = store::load_record(*db, store::Table::tasks, id);
        if (!now) return;  // deleted meanwhile
        changed = *now;
        changed.erase(changes_unknown);
        changed.erase(is_copy_doubtful);
        changed.update(members);
        if (!changed.contains("finishedAt")) changed[changes_listed_at] = base::now_seconds();
        store::save_record(*db, store::Table::tasks, changed);
    }
    remove_unchanged_copy(changed);
    profile.events("quarn:task-progress", {{"id", id}, {"status", (*task)["status"]}});
}

}  // namespace

Changes list_changes(const fs::path& profile, const Json& task, std::stop_token stop) {
    const std::string checkpoint{base::text(task, store::task::restore_point)};
    const fs::path folder = base::text(task, store::task::work_folder);
    if (const auto copy = base::optional_text(task, store::task::work_copy))
        return restore_points::list_work_copy_changes(profile, folder, checkpoint, *copy, std::move(stop));
    return restore_points::list_restore_point_changes(profile, folder, checkpoint, std::move(stop));
}

void record_changes(providers::Run& run, bool has_answer, const std::stop_token& app_stop) {
    Json& task = run.task();
    const bool has_begun = base::flag(task, changes_unknown);
    task.erase(changes_unknown);
    task.erase("beyondUndo");
    task.erase(changed_outside);
    if (Json outside = list_outside_changes(task); !outside.empty())
        task[changed_outside] = std::move(outside);
    if (!has_restore_point(task) || (!has_begun && is_work_copy_missing(task))) return;
    const fs::path& profile = run.profile().folder;
    // After a stop, the user still wants to see the changes. Only the end of the app cancels the listing.
    const bool was_stopped = run.is_stopped() && run.stop_reason() != app_exit;
    const std::stop_token stop = was_stopped ? app_stop : run.stop();
    try {
        Changes changes = list_changes(profile, task, stop);
        const std::string command{base::trim(base::text(task, "testCommand"))};
        if (has_answer && !changes.files.empty() && !command.empty()) {
            run.emit({{"activity",
                       {{{"kind", "tool"}, {"text", "Checking: " + command}, {"at", base::now_seconds()}}}}});
            task["checks"] = check(run, command);
            changes = list_changes(profile, task, stop);
        }
        task.update(describe(changes, task));
    } catch (const std::exception& failure) {
        if (!stop.stop_requested()) return task.update(failure_members(failure, task));
        task[changes_unknown] = true;
        if (run.stop_reason() != app_exit)
            run.defer([&profile = run.profile(), id = run.id(), app_stop] {
                record_missing_changes_of(profile, id, app_stop);
            });
    }
}

void remove_unchanged_copy(const Json& task) {
    const auto copy = base::optional_text(task, store::task::work_copy);
    if (copy && !base::flag(task, "pendingMerge", true)) restore_points::remove_run_work_copy(*copy);
}

void mark_doubtful_copies(store::Connection& db) {
    constexpr const char* done = "migration:work-copies-doubted";
    if (store::has_record(db, store::Table::settings, done)) return;
    store::Savepoint savepoint{db, "work_copies"};
    for (const store::Record& task :
         store::find_records(db, store::Table::tasks, {.statuses = {"interrupted"}})) {
        const bool was_killed = !task->contains("finishedAt");
        const bool is_waiting = base::flag(*task, changes_unknown) || base::flag(*task, "pendingMerge");
        if (!was_killed || !is_waiting || !base::member(*task, store::task::work_copy).is_string()) continue;
        Json changed = *task;
        changed.update({{changes_unknown, true}, {"pendingMerge", false}, {is_copy_doubtful, true}});
        changed.erase("changes");
        changed.erase("diff");
        store::save_record(db, store::Table::tasks, changed);
    }
    store::save_record(db, store::Table::settings,
                       {{"id", done}, {"kind", "migration"}, {"at", base::now_seconds()}});
    savepoint.release();
}

void record_missing_changes(store::Profile& profile, const std::stop_token& stop) {
    const std::vector<std::string> ids =
        store::find_ids(*profile.workspace.lock(), store::Table::tasks, {.is_undecided = true});
    for (const std::string& id : ids) {
        if (stop.stop_requested()) return;
        record_missing_changes_of(profile, id, stop);
    }
}

}  // namespace runs
