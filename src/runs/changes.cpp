#include "runs/changes.h"

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/check_command.h"
#include "store/restore_points/restore_points.h"
#include "store/restore_points/work_copies.h"

namespace runs {

namespace {

restore_points::Changes list_changes(const providers::Run& run) {
    const Json& task = run.task();
    const std::string checkpoint{base::text(task, "checkpoint")};
    const std::filesystem::path folder = base::text(task, "workingFolderCanonical");
    if (const auto copy = base::optional_text(task, "sandbox"))
        return restore_points::list_work_copy_changes(run.profile().folder, folder, checkpoint, *copy);
    return restore_points::list_restore_point_changes(run.profile().folder, folder, checkpoint);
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

void note_changes(providers::Run& run, bool has_answer) {
    Json& task = run.task();
    if (!base::member(task, "checkpoint").is_string() ||
        !base::member(task, "workingFolderCanonical").is_string())
        return;
    const auto copy = base::optional_text(task, "sandbox");
    if (copy) task["pendingMerge"] = false;
    try {
        restore_points::Changes changes = list_changes(run);
        const std::string command{base::trim(base::text(task, "testCommand"))};
        if (has_answer && !changes.files.empty() && !command.empty()) {
            run.emit({{"activity",
                       {{{"kind", "tool"}, {"text", "Checking: " + command}, {"at", base::now_seconds()}}}}});
            task["checks"] = check(run, command);
            changes = list_changes(run);
        }
        if (changes.files.empty()) {
            // What the rules leave out of a copy is in no restore point.
            if (copy && changes.left_out.empty()) restore_points::remove_run_work_copy(*copy);
            return;
        }
        if (copy) task["pendingMerge"] = true;
        Json& files = task["changes"] = Json::array();
        for (const restore_points::Change& change : changes.files)
            files.push_back({{"status", change.status}, {"path", base::valid_utf8(change.path)}});
        task["diff"] = base::valid_utf8(changes.diff);
    } catch (const std::exception& failure) {
        task["changesError"] = failure.what();
    }
}

}  // namespace runs
