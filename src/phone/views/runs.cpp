#include "phone/views/runs.h"

#include "agents/teams/lead_answers.h"
#include "base/failure.h"
#include "base/text.h"
#include "phone/views/approvals.h"
#include "phone/views/records.h"
#include "runs/request_text.h"
#include "runs/title.h"
#include "store/page/run_lists.h"
#include "store/records.h"
#include "store/task_members.h"
#include "store/tasks.h"

namespace phone {

namespace {

constexpr std::size_t max_name_length = 300;
constexpr std::size_t max_answer_length = 110;
constexpr std::size_t max_step_length = 160;

Json first_image(const Json& images) {
    if (!images.is_array() || images.empty() || !base::member(images[0], "path").is_string()) return nullptr;
    return image_link(base::text(images[0], "path"));
}

// Returns the name of the run's schedule, as the window shows it. Without a schedule, or while the run waits
// for approval, returns the name of its request.
std::string name_of(store::Workspace& workspace, const store::QuickRecord& task) {
    const std::string_view schedule_id = task.text("scheduleId");
    if (!schedule_id.empty() && task.text("status") != "waiting-approval") {
        const store::Record schedule =
            store::load_record(*workspace.lock(), store::Table::settings, schedule_id);
        const std::string name =
            schedule ? base::collapse_spaces(base::text(*schedule, "name"), max_name_length) : std::string{};
        if (!name.empty()) return name;
    }
    return base::collapse_spaces(runs::name_of_run(*workspace.lock(), store::read_heading(task)),
                                 max_name_length);
}

// For a team's run, `conversation` is the chat in which the team was asked, because the chats of its members
// are in no list.
ShownRun read_run(store::Workspace& workspace, const std::string& sealed) {
    const store::QuickRecord task{sealed};
    const std::string_view stage = task.text("teamStage");
    const std::string answer =
        stage.empty() ? std::string{task.text("output")} : teams::text_for_user(stage, task.text("output"));
    const Json origin = stage.empty() || answer.empty() ? Json() : task.value("originConversation");
    const bool is_long = task.has_items(store::task::last_steps);
    const Json activity = task.value(is_long ? store::task::last_steps : "activity");
    ShownRun shown{.id = task.value("id"),
                   .conversation = origin.is_string() ? origin : task.value("conversationId"),
                   .name = name_of(workspace, task),
                   .answer = base::collapse_spaces(runs::to_plain_text(answer), max_answer_length),
                   .step = last_step(activity),
                   .image = first_image(task.value("generatedImages")),
                   .approval = nullptr};
    if (task.text("status") == "waiting-approval") shown.approval = run_to_approve(task.tree());
    return shown;
}

ShownRun load(store::Workspace& workspace, std::int64_t row) {
    const std::vector<store::StoredRun> stored = store::load_runs(*workspace.lock(), {row});
    try {
        if (!stored.empty()) return read_run(workspace, stored.front().sealed);
    } catch (const Failure&) {
        // Left out. The start has counted it as unreadable.
    }
    return {};
}

}  // namespace

Json last_step(const Json& steps) {
    if (!steps.is_array() || steps.empty() || !steps.back().is_object()) return nullptr;
    Json step = steps.back();
    step.erase("printed");
    step["text"] = base::collapse_spaces(base::text(step, "text"), max_step_length);
    return step;
}

const ShownRun& RunCache::get(store::Workspace& workspace, const Run& run) {
    Entry& entry = entries_[run->row];
    if (entry.run != run) entry = {.run = run, .shown = load(workspace, run->row)};
    entry.is_used = true;
    return entry.shown;
}

void RunCache::evict_unused() {
    std::erase_if(entries_, [](const auto& one) { return !one.second.is_used; });
    for (auto& [row, entry] : entries_)
        entry.is_used = false;
}

}  // namespace phone
