#include "automation/workflow_run.h"

#include <algorithm>
#include <fmt/format.h>

#include "automation/schedule.h"
#include "automation/step_message.h"
#include "automation/workflow.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/attachments.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/new_status.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/private_answers.h"
#include "runs/request_text.h"
#include "runs/routing.h"
#include "runs/title.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/settings.h"
#include "store/task_members.h"

namespace automation {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_output_length = 8000;
constexpr std::size_t max_note_length = 2000;
constexpr std::size_t max_input_length = 8000;
constexpr std::size_t max_files = 20;
constexpr std::size_t max_earlier_runs = 19;  // in addition to the new one
constexpr const char* invalid_run = "Invalid workflow run";
constexpr const char* start_failure = "lastError";  // workflow member: why the last automatic start failed

runs::Approval approval_of(const Json& run) {
    return {.reason = fmt::format("Step {} of {} of the workflow \"{}\" that you started",
                                  current_step_index(run) + 1, base::array(run, "steps").size(),
                                  base::text(run, "name")),
            .record = {{"permission", "workflow"}, {"workflowRunId", base::member(run, "id")}}};
}

runs::Request request_of(Connection& db, const Json& run, const Json& step) {
    const std::size_t number = current_step_index(run) + 1;
    const Record agent = store::load_record_strict(db, Table::agents, base::text(step, "agentId"));
    if (!agent) throw Failure{fmt::format("The agent of step {} no longer exists", number)};
    const Json& result = last_result(run);
    const auto files =
        result.is_null() ? base::texts(base::member(run, "input"), "files") : std::vector<std::string>{};
    const runs::Route route =
        runs::route_account(db, "planning", runs::preferred_account(*agent), base::text(*agent, "model"),
                            {store::rights_of_agent(*agent), !files.empty()});
    const std::string account{base::text(*route.account, "id")};
    const std::string_view id = base::text(*agent, "id");
    const std::string chat = store::create_conversation(db, account, store::first_project(*agent), id);
    // Includes the workflow's name, since a prompt such as "Send it" says little in a list of chats.
    runs::title_conversation(db, chat,
                             fmt::format("{}: {}", base::text(run, "name"), base::text(step, "prompt")));
    return {.conversation = chat,
            .account = account,
            .agent = std::string{id},
            .model = route.model,
            .prompt = build_step_message(db, run, step),
            .files = files,
            .chat_prompt = std::string{base::text(step, "prompt")}};
}

// Creates the step's task. It needs no approval if the user started the workflow or has accepted the agent's
// current rights.
Json prepare_task(Connection& db, const fs::path& profile, const Json& run, runs::Request request) {
    const bool is_scheduled = base::flag(run, "scheduled");
    request.purpose.update(
        {{"workflowRunId", base::member(run, "id")}, {"workflowStep", current_step_index(run)}});
    if (is_scheduled) request.purpose["workflowByItself"] = true;
    // Set before the run: the request contains the previous result, which may be private, and can be sent
    // again before the task has begun.
    if (runs::is_answer_private(db, request.purpose)) request.purpose[store::task::is_private] = true;
    request.starts_if_allowed = false;
    const Record agent = store::load_record(db, Table::agents, request.agent);
    if (!is_scheduled || (agent && may_run_step(db, base::text(run, "workflowId"), *agent))) {
        request.approval = approval_of(run);
    } else {
        request.waiting_reason =
            "Waiting for your approval: the agent's permissions or project changed since you approved that "
            "this workflow starts by itself. Open the workflow and save it again to start without asking.";
    }
    return runs::prepare(db, profile, request);
}

void add_task(Connection& db, const fs::path& profile, Json& run, runs::Request request) {
    if (!base::member(run, "taskIds").is_array()) throw Failure{invalid_run};
    const Json task = prepare_task(db, profile, run, std::move(request));
    run["status"] = "running";
    run["activeTaskId"] = task["id"];
    run["taskIds"].push_back(task["id"]);
}

void end_run(Json& run, const char* status) {
    run["status"] = status;
    run["activeTaskId"] = nullptr;
    run["finishedAt"] = base::now_seconds();
}

// Carries out the current step, or ends the run after the last one.
void run_current_step(Connection& db, const fs::path& profile, Json& run) {
    const Json& steps = base::array(run, "steps");
    if (current_step_index(run) >= steps.size()) {
        run["finalOutput"] = base::member(last_result(run), "output");
        end_run(run, "completed");
        return;
    }
    const Json& step = steps[current_step_index(run)];
    if (is_approval(step)) {
        run.update({{"status", "waiting"}, {"activeTaskId", nullptr}, {"waitingSince", base::now_seconds()}});
        return;
    }
    add_task(db, profile, run, request_of(db, run, step));
}

// Stores the conversation, the task and the record of the run in one transaction.
void run_and_save_step(Connection& db, const fs::path& profile, Json& run) {
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot save the workflow", [&] { savepoint.emplace(db, "workflow_step"); });
    run_current_step(db, profile, run);
    store::save_record(db, Table::settings, run);
    base::or_fail("Cannot save the workflow", [&] { savepoint->release(); });
}

Json read_input(const Json& workflow, const Json& given, bool is_scheduled) {
    const auto question = input_question(workflow);
    if (!question) return nullptr;
    const std::string text{base::trim(base::text(given, "text"))};
    std::vector<std::string> files = base::texts(given, "files");
    files.resize(std::min(files.size(), max_files));
    if (text.empty() && files.empty()) {
        if (is_scheduled) return nullptr;
        throw Failure{"Fill in what the workflow needs: " + *question};
    }
    if (base::count_characters(text) > max_input_length)
        throw Failure{"The text for the workflow is too long (at most 8000 characters)"};
    return {{"label", *question}, {"text", text}, {"files", files}};
}

void delete_old_runs(Connection& db, std::string_view workflow) {
    std::vector<Record> runs = runs_of_workflow(db, workflow);
    std::erase_if(runs, [](const Record& run) {
        return base::text_equals(*run, "status", "running") || base::text_equals(*run, "status", "waiting");
    });
    std::ranges::stable_sort(runs, std::greater{},
                             [](const Record& run) { return base::integer(*run, "createdAt"); });
    for (std::size_t i = max_earlier_runs; i < runs.size(); ++i)
        store::delete_record(db, Table::settings, base::text(*runs[i], "id"));
}

Json new_run(Connection& db, const fs::path& profile, std::string_view id, const Json& input,
             bool is_scheduled) {
    const Record workflow = load_workflow(db, id);
    check_workflow(db, *workflow);
    const Json given = read_input(*workflow, input, is_scheduled);
    if (is_workflow_active(db, id)) {
        throw Failure{"This workflow is still running or waiting for you; finish or stop it first"};
    }
    Json run = {{"id", "workflow-run:" + base::new_uuid()},
                {"kind", "workflow-run"},
                {"workflowId", id},
                {"name", base::member(*workflow, "name")},
                {"steps", base::member(*workflow, "steps")},
                {"status", "running"},
                {"step", 0},
                {"outputs", Json::array()},
                {"taskIds", Json::array()},
                {"createdAt", base::now_seconds()},
                {"scheduled", is_scheduled},
                {"input", given}};
    run_and_save_step(db, profile, run);
    if (workflow->contains(start_failure)) {
        Json started = *workflow;
        started.erase(start_failure);
        store::save_record(db, Table::settings, started);
    }
    try {
        delete_old_runs(db, id);
    } catch (const Failure&) {
        // Ignored: the next start tries again.
    }
    return run;
}

Json load_run(Connection& db, std::string_view id) {
    const Record run = store::load_record_strict(db, Table::settings, id);
    if (!run || !base::text_equals(*run, "kind", "workflow-run")) throw Failure{"Workflow run not found"};
    return *run;
}

// Copies the user's files for the first agent, the only one that gets them, without the workspace lock. Then
// its task may start.
void attach_input_files(store::Profile& profile, runs::Queue& queue, const Json& run) {
    const std::vector<std::string> files = base::texts(base::member(run, "input"), "files");
    Json task;
    if (!files.empty()) {
        const Record stored =
            store::load_record(*profile.workspace.lock(), Table::tasks, base::text(run, "activeTaskId"));
        if (stored && base::text_equals(*stored, "status", "preparing-attachments")) task = *stored;
    }
    if (task.is_null()) return;
    try {
        task = runs::prepare_attachments(profile, task, {files.begin(), files.end()});
    } catch (const std::exception& failure) {
        task.update({{"status", "failed"}, {"error", failure.what()}});
        runs::FinishedRun finished{profile, queue, task};
        continue_workflow(finished);
        throw;
    }
    const auto db = profile.workspace.lock();
    if (!base::text_equals(load_run(*db, base::text(run, "id")), "status", "running"))
        return;  // stopped meanwhile
    runs::move_files_to_chat(profile.folder, task);
    const Json approval = runs::approve(task, approval_of(run));
    store::Savepoint savepoint{*db, "workflow_files"};
    runs::save_new_status(*db, task);
    store::save_record(*db, Table::approvals, approval);
    savepoint.release();
}

struct WorkflowNotification {
    const char* title = nullptr;  // null if there is nothing to report
    std::string body;
};

WorkflowNotification record_failed_step(Connection& db, Json& run, const std::string& message) {
    run["error"] = message;
    end_run(run, "failed");
    store::save_record(db, Table::settings, run);
    return {"workflow-stopped", runs::localized_failure(store::interface_language(db), message)};
}

// Whether the run waits for the user, either at an approval step or because the agent's rights have changed
// since they were accepted.
bool is_waiting_for_user(Connection& db, const Json& run) {
    const Record task = store::load_record(db, Table::tasks, base::text(run, "activeTaskId"));
    return base::text_equals(run, "status", "waiting") ||
           (task && base::text_equals(*task, "status", "waiting-approval"));
}

WorkflowNotification start_next_step(Connection& db, const fs::path& profile, const Json& task, Json run) {
    if (!base::member(run, "outputs").is_array()) throw Failure{invalid_run};
    const std::string output = runs::prepend_earlier_parts(
        task, runs::remove_continuation_markers(base::text(task, "output")), runs::task_loader(db));
    run["outputs"].push_back({{"step", current_step_index(run)},
                              {"kind", "agent"},
                              {"agentId", base::member(task, "agentId")},
                              {"taskId", base::member(task, "id")},
                              {"output", base::shorten(output, max_output_length)},
                              {"truncated", base::count_characters(output) > max_output_length},
                              {"at", base::now_seconds()}});
    run["step"] = current_step_index(run) + 1;
    Json next = run;
    try {
        run_and_save_step(db, profile, next);
    } catch (const std::exception& failure) {
        return record_failed_step(db, run, failure.what());
    }
    if (base::text_equals(next, "status", "completed"))
        return {"workflow-done", base::shorten(base::text(next, "finalOutput"), 160)};
    if (is_waiting_for_user(db, next))
        return {"workflow-waits", base::localize_text(store::interface_language(db), "workflow-waits-body")};
    return {};
}

// Starts another task for the same step, because its agent has asked for another part or more tools. The
// step's result comes from that task.
WorkflowNotification continue_step(Connection& db, runs::FinishedRun& finished, Json run,
                                   runs::Request request) {
    Json next = run;
    try {
        store::Savepoint savepoint{db, "workflow_step"};
        add_task(db, finished.profile.folder, next, std::move(request));
        store::save_record(db, Table::settings, next);
        savepoint.release();
    } catch (const std::exception& failure) {
        return record_failed_step(db, run, failure.what());
    }
    finished.next_run = base::text(next, "activeTaskId");
    return {};
}

WorkflowNotification advance_workflow(Connection& db, runs::FinishedRun& finished, Json run) {
    const Json& task = finished.task;
    if (auto request = runs::next_request(task))
        return continue_step(db, finished, std::move(run), std::move(*request));
    if (base::text_equals(task, "status", "completed"))
        return start_next_step(db, finished.profile.folder, task, std::move(run));
    const std::string error{base::text(task, "error")};
    return record_failed_step(db, run,
                              error.empty()
                                  ? fmt::format("Step {} did not finish ({})", current_step_index(run) + 1,
                                                base::text(task, "status"))
                                  : error);
}

}  // namespace

bool is_workflow_active(Connection& db, std::string_view workflow) {
    const auto runs = store::find_records(db, Table::settings,
                                          {.kind = "workflow-run", .statuses = {"running", "waiting"}});
    return std::ranges::any_of(
        runs, [&](const Record& run) { return base::text_equals(*run, "workflowId", workflow); });
}

std::vector<Record> runs_of_workflow(Connection& db, std::string_view workflow) {
    std::vector<Record> runs = store::find_records(db, Table::settings, {.kind = "workflow-run"});
    std::erase_if(runs, [&](const Record& run) { return !base::text_equals(*run, "workflowId", workflow); });
    return runs;
}

Json start_workflow(store::Profile& profile, runs::Queue& queue, std::string_view id, const Json& input) {
    const Json run = new_run(*profile.workspace.lock(), profile.folder, id, input, false);
    attach_input_files(profile, queue, run);
    queue.start_next();
    return run;
}

Json approve_workflow_step(store::Profile& profile, runs::Queue& queue, std::string_view id,
                           std::string_view note) {
    Json run;
    {
        const auto db = profile.workspace.lock();
        run = load_run(*db, id);
        if (!base::text_equals(run, "status", "waiting"))
            throw Failure{"This workflow is not waiting for an approval"};
        if (!base::member(run, "outputs").is_array()) throw Failure{invalid_run};
        run["outputs"].push_back({{"step", current_step_index(run)},
                                  {"kind", "approve"},
                                  {"note", base::shorten(base::trim(note), max_note_length)},
                                  {"at", base::now_seconds()}});
        run["step"] = current_step_index(run) + 1;
        run["waitingSince"] = nullptr;
        run_and_save_step(*db, profile.folder, run);
    }
    attach_input_files(profile, queue, run);
    queue.start_next();
    return run;
}

Json stop_workflow(store::Profile& profile, runs::Queue& queue, std::string_view id) {
    Json run;
    {
        const auto db = profile.workspace.lock();
        run = load_run(*db, id);
        if (!base::text_equals(run, "status", "running") && !base::text_equals(run, "status", "waiting"))
            throw Failure{"This workflow is no longer running"};
        const std::string_view active = base::text(run, "activeTaskId");
        const Record task = store::load_record(*db, Table::tasks, active);
        const std::string_view status = task ? base::text(*task, "status") : std::string_view{};
        store::Savepoint savepoint{*db, "stop_workflow"};
        if (status == "queued" || status == "waiting-approval" || status == "preparing-attachments") {
            Json cancelled = *task;
            cancelled["status"] = "cancelled";
            runs::save_new_status(*db, cancelled);
        }
        profile.active.stop(runs::run_key(active), "workflow");
        end_run(run, "cancelled");
        store::save_record(*db, Table::settings, run);
        savepoint.release();
    }
    queue.start_next();  // other tasks may have waited for this step
    return run;
}

std::vector<std::string> find_due_workflows(Connection& db, const Moment& moment, bool is_online) {
    const auto must_wait = [&](const Json& workflow) {
        return !is_online && std::ranges::any_of(base::array(workflow, "steps"),
                                                 [&](const Json& step) { return needs_internet(db, step); });
    };
    std::vector<std::string> due;
    for (const Record& workflow : store::find_records(db, Table::settings, {.id_prefix = workflow_prefix})) {
        const std::string id{base::text(*workflow, "id")};
        if (is_workflow_due(*workflow, moment) && !is_workflow_active(db, id) && !must_wait(*workflow))
            due.push_back(id);
    }
    return due;
}

Json start_due_workflow(Connection& db, const fs::path& profile, const std::string& id,
                        const Moment& moment) {
    Json workflow = *load_workflow(db, id);
    if (!is_workflow_due(workflow, moment)) return nullptr;
    workflow["lastDate"] = moment.date;
    try {
        store::Savepoint savepoint{db, "start_due_workflow"};
        store::save_record(db, Table::settings, workflow);
        Json run = new_run(db, profile, id, nullptr, true);
        savepoint.release();
        return run;
    } catch (const std::exception& failure) {
        workflow[start_failure] = failure.what();
        store::save_record(db, Table::settings, workflow);
        throw;
    }
}

void notify_if_waiting(store::Profile& profile, const Json& run) {
    std::string title, body;
    {
        const auto db = profile.workspace.lock();
        if (!is_waiting_for_user(*db, run)) return;
        const std::string language = store::interface_language(*db);
        title = base::localize_text(language, "workflow-waits", {std::string{base::text(run, "name")}});
        body = base::localize_text(language, "workflow-waits-body");
    }
    runs::notify(profile, title, body, workflows_route);
}

void continue_workflow(runs::FinishedRun& finished) {
    const Json& task = finished.task;
    const std::string_view id = base::text(task, "workflowRunId");
    // The app is closing; its next start marks the workflow as interrupted.
    if (id.empty() || base::text_equals(task, "status", "interrupted")) return;
    WorkflowNotification notification;
    std::string title;
    {
        const auto db = finished.profile.workspace.lock();
        const Record run = store::load_record(*db, Table::settings, id);
        if (!run || !base::text_equals(*run, "status", "running") ||
            base::member(*run, "activeTaskId") != base::member(task, "id"))
            return;
        notification = advance_workflow(*db, finished, *run);
        if (notification.title) {
            title = base::localize_text(store::interface_language(*db), notification.title,
                                        {std::string{base::text(*run, "name")}});
        }
    }
    if (notification.title) runs::notify(finished.profile, title, notification.body, workflows_route);
}

void restore_waiting_workflows(Connection& db) {
    for (const Record& stored :
         store::find_records(db, Table::settings, {.kind = "workflow-run", .statuses = {"interrupted"}})) {
        const std::vector<std::string> tasks = base::texts(*stored, "taskIds");
        const Record last = tasks.empty() ? nullptr : store::load_record(db, Table::tasks, tasks.back());
        if (!last || !base::text_equals(*last, "status", "waiting-approval")) continue;
        Json run = *stored;
        run["status"] = "running";
        run["activeTaskId"] = tasks.back();
        run.erase("error");
        store::save_record(db, Table::settings, run);
    }
}

}  // namespace automation
