#include "runs/changes.h"

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/child.h"
#include "store/restore_points/restore_points.h"
#include "store/restore_points/work_copies.h"

namespace runs {

namespace {

constexpr std::chrono::seconds most_check_time{600};
constexpr std::size_t most_check_output = 65'536;
constexpr std::size_t most_shown_output = 6000;

restore_points::Changes list_changes(const providers::Run& run) {
    const Json& task = run.task();
    const std::string checkpoint{base::text(task, "checkpoint")};
    const std::filesystem::path folder = base::text(task, "workingFolderCanonical");
    if (const auto copy = base::optional_text(task, "sandbox"))
        return restore_points::list_work_copy_changes(run.profile().folder, folder, checkpoint, *copy);
    return restore_points::list_restore_point_changes(run.profile().folder, folder, checkpoint);
}

// Without full access the agent was kept to its folder, and so is what it wrote: that has to run confined.
Json check_as_allowed(const providers::Run& run, const std::string& command) {
    const Json& task = run.task();
    if (!base::is_text(task, "access", "full"))
        return {{"command", command}, {"ok", false}, {"output", "Cannot prepare isolated program execution"}};
    const std::string_view folder = base::text(task, "sandbox", base::text(task, "workingFolderCanonical"));
    return check(command, folder, run.stop());
}

std::string output_of(const platform::Outcome& outcome) {
    switch (outcome.ending) {
        case platform::Outcome::stopped:
            return "The check was stopped.";
        case platform::Outcome::timed_out:
            return "The check did not finish within 10 minutes.";
        default:
            return std::string{base::last_characters(
                base::valid_utf8(outcome.output) + base::valid_utf8(outcome.errors), most_shown_output)};
    }
}

}  // namespace

Json check(const std::string& command, const std::filesystem::path& folder, std::stop_token stop) {
    const auto start = std::chrono::steady_clock::now();
    Json result = {{"command", command}, {"ok", false}};
    try {
        const platform::Outcome outcome =
            platform::run_program({.arguments = {"/bin/sh", "-c", command}, .folder = folder}, {},
                                  {.time = most_check_time,
                                   .output = most_check_output,
                                   .keep_end = true,
                                   .stop = std::move(stop)});
        const bool has_ended = outcome.ending == platform::Outcome::ended;
        result["ok"] = has_ended && outcome.status == 0;
        result["code"] = has_ended ? Json(outcome.status) : Json{};
        result["output"] = output_of(outcome);
        result["seconds"] =
            std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - start)
                .count();
    } catch (const std::exception&) {
        result["output"] = "The check could not start.";
    }
    return result;
}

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
            task["checks"] = check_as_allowed(run, command);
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
