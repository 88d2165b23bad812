#include "runs/changes.h"

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/check_command.h"
#include "store/records.h"
#include "store/restore_points/work_copies.h"

namespace runs {

namespace {

namespace fs = std::filesystem;
using restore_points::Changes;

bool has_restore_point(const Json& task) {
    return base::member(task, "checkpoint").is_string() &&
           base::member(task, "workingFolderCanonical").is_string();
}

// Gives what the task's record says of them. A copy without any is no longer needed.
Json settle(const Changes& changes, const Json& task) {
    const auto copy = base::optional_text(task, "sandbox");
    Json told = Json::object();
    if (copy) told["pendingMerge"] = !changes.files.empty();
    if (changes.files.empty()) {
        if (copy) restore_points::remove_run_work_copy(*copy);
        return told;
    }
    Json& files = told["changes"] = Json::array();
    for (const restore_points::Change& change : changes.files)
        files.push_back({{"status", change.status}, {"path", base::valid_utf8(change.path)}});
    told["diff"] = base::valid_utf8(changes.diff);
    return told;
}

// Work in a copy can still be taken over when its list comes later.
Json explain(const std::exception& failure, const Json& task) {
    Json told{{"changesError", failure.what()}};
    std::error_code error;
    if (const auto copy = base::optional_text(task, "sandbox"))
        told["pendingMerge"] = fs::exists(*copy, error);
    return told;
}

// Without full access the agent was kept to its folder, and so is what it wrote: that has to run confined.
platform::Program refuse_unconfined(platform::Program) {
    throw Failure{"Cannot prepare isolated program execution"};
}

Json check(const providers::Run& run, const std::string& command) {
    const Json& task = run.task();
    providers::Check check{
        .command = command,
        .folder = base::text(task, "sandbox", base::text(task, "workingFolderCanonical")),
        .stop = run.stop(),
    };
    if (!base::is_text(task, "access", "full")) check.confine = refuse_unconfined;
    return providers::run_check(check);
}

}  // namespace

Changes list_changes(const fs::path& profile, const Json& task, std::stop_token stop) {
    const std::string checkpoint{base::text(task, "checkpoint")};
    const fs::path folder = base::text(task, "workingFolderCanonical");
    if (const auto copy = base::optional_text(task, "sandbox"))
        return restore_points::list_work_copy_changes(profile, folder, checkpoint, *copy, std::move(stop));
    return restore_points::list_restore_point_changes(profile, folder, checkpoint, std::move(stop));
}

void note_changes(providers::Run& run, bool has_answer) {
    Json& task = run.task();
    task.erase("changesUnknown");
    if (!has_restore_point(task)) return;
    const fs::path& profile = run.profile().folder;
    try {
        Changes changes = list_changes(profile, task);
        const std::string command{base::trim(base::text(task, "testCommand"))};
        if (has_answer && !changes.files.empty() && !command.empty()) {
            run.emit({{"activity",
                       {{{"kind", "tool"}, {"text", "Checking: " + command}, {"at", base::now_seconds()}}}}});
            task["checks"] = check(run, command);
            changes = list_changes(profile, task);
        }
        task.update(settle(changes, task));
    } catch (const std::exception& failure) {
        task.update(explain(failure, task));
    }
}

void note_interrupted_changes(store::Profile& profile, const std::stop_token& stop) {
    const std::vector<std::string> interrupted =
        store::find_ids(*profile.workspace.lock(), store::Table::tasks, {.statuses = {"interrupted"}});
    for (const std::string& id : interrupted) {
        const store::Record task = store::load_record(*profile.workspace.lock(), store::Table::tasks, id);
        if (!task || !base::flag(*task, "changesUnknown")) continue;
        Json told;
        try {
            told = settle(list_changes(profile.folder, *task, stop), *task);
        } catch (const std::exception& failure) {
            if (stop.stop_requested()) return;
            told = explain(failure, *task);
        }
        {
            const auto db = profile.workspace.lock();
            const store::Record now = store::load_record(*db, store::Table::tasks, id);
            if (!now) continue;  // removed meanwhile
            Json changed = *now;
            changed.erase("changesUnknown");
            changed.update(told);
            store::save_record(*db, store::Table::tasks, changed);
        }
        profile.events("quarn:task-progress", {{"id", id}, {"status", (*task)["status"]}});
    }
}

}  // namespace runs
