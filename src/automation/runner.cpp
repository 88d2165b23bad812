#include "automation/runner.h"

#include <algorithm>
#include <variant>

#include "automation/reports.h"
#include "automation/schedule.h"
#include "automation/workflow.h"
#include "automation/workflow_run.h"
#include "base/background.h"
#include "base/failure.h"
#include "base/localize.h"
#include "base/time.h"
#include "net/online.h"
#include "runs/notification.h"
#include "store/disk_space.h"
#include "store/records.h"
#include "store/settings.h"

namespace automation {

using store::Record;
using store::Table;

namespace {

const Json schedules_route = {{"screen", "library"}};

std::vector<Record> find_due(store::Connection& db, const Moment& moment, bool is_online) {
    std::vector<Record> schedules = store::find_records(db, Table::settings, {.id_prefix = schedule_prefix});
    const LastTasks tasks = load_last_tasks(db, moment);
    std::erase_if(schedules, [&](const Record& schedule) {
        return !is_due(*schedule, moment, tasks) || (!is_online && needs_internet(db, *schedule));
    });
    return schedules;
}

}  // namespace

// The starts of a pass, in the order of the schedules. One that failed at once is stored as its result: {id,
// error}.
struct Runner::Pass {
    std::vector<std::variant<Start, Json>> schedules;
    bool workflows = false;
};

Runner::~Runner() {
    stop_.request_stop();
    const std::lock_guard lock{mutex_};
    running_starts_.clear();  // waits for the threads
}

void Runner::run(const std::stop_token& stop) {
    while (base::wait(std::chrono::seconds{30}, stop)) {
        net::wait_for_network(stop);  // it takes some seconds after standby, and agents need it
        if (stop.stop_requested()) return;
        try {
            run_pass();
        } catch (const std::exception&) {
            // Ignored: the next pass finds the same work due.
        }
    }
}

// Runs a pass without waiting for the work that it starts.
void Runner::run_pass() {
    std::optional<Pass> pass = begin_pass(moment_at(base::now_seconds()));
    const std::lock_guard lock{mutex_};
    std::erase_if(running_starts_, [](const std::future<void>& work) {
        return work.wait_for(std::chrono::seconds{0}) == std::future_status::ready;
    });
    if (!pass || (pass->schedules.empty() && !pass->workflows)) return;
    running_starts_.push_back(std::async(
        std::launch::async, [this, begun = std::move(*pass)]() mutable { finish_pass(std::move(begun)); }));
}

Json Runner::tick(const Moment& moment) {
    std::optional<Pass> pass = begin_pass(moment);
    return pass ? finish_pass(std::move(*pass)) : Json::array();
}

Json Runner::start_now(std::string_view id) {
    std::optional<Start> start;
    const accounts::AllRuns runs = accounts::run_figures(profile_.workspace);
    {
        const auto db = profile_.workspace.lock();
        const Record schedule =
            is_schedule_id(id) ? store::load_record_strict(*db, Table::settings, id) : nullptr;
        if (!schedule) throw Failure{"Schedule not found"};
        start = begin_start(*db, runs, *schedule, moment_at(base::now_seconds()), StartTrigger::user_request);
    }
    const Json task = start ? execute(std::move(*start)) : Json();
    if (task.is_null()) throw Failure{"The schedule changed or is already starting; try again"};
    return task;
}

std::optional<Runner::Pass> Runner::begin_pass(const Moment& moment) {
    const std::unique_lock pass_lock{pass_mutex_, std::try_to_lock};
    if (!pass_lock) return std::nullopt;
    Pass pass;
    const bool has_disabled_schedules = disable_ended_schedules(moment);
    try {
        // Resolving the proxy's name can take long, so the workspace isn't locked.
        const bool is_online = is_online_();
        start_schedules(pass, moment, is_online);
        pass.workflows = start_workflows(moment, is_online);
    } catch (const std::exception&) {
        if (pass.schedules.empty()) throw;  // otherwise the starts so far continue
    }
    if (has_disabled_schedules || !pass.schedules.empty()) notify_pages();
    return pass;
}

bool Runner::disable_ended_schedules(const Moment& moment) {
    std::vector<std::string> names;
    std::string language;
    {
        const auto db = profile_.workspace.lock();
        for (const Record& stored :
             store::find_records(*db, Table::settings, {.id_prefix = schedule_prefix})) {
            if (!base::flag(*stored, "enabled") || !has_ended(*stored, moment.now)) continue;
            Json schedule = *stored;
            schedule["enabled"] = false;
            schedule["ended"] = true;
            store::save_record(*db, Table::settings, schedule);
            names.emplace_back(base::text(schedule, "name"));
        }
        if (!names.empty()) language = store::interface_language(*db);
    }
    for (const std::string& name : names) {
        runs::notify(profile_, base::localize_text(language, "plan-ended", {name}),
                     base::localize_text(language, "plan-ended-body"), schedules_route);
    }
    return !names.empty();
}

void Runner::start_schedules(Pass& pass, const Moment& moment, bool is_online) {
    const std::vector<Record> due = find_due(*profile_.workspace.lock(), moment, is_online);
    if (due.empty()) return;
    const accounts::AllRuns runs = accounts::run_figures(profile_.workspace);
    for (const Record& schedule : due) {
        try {
            const auto db = profile_.workspace.lock();
            if (auto start = begin_start(*db, runs, *schedule, moment, StartTrigger::due)) {
                pass.schedules.emplace_back(std::move(*start));
                is_disk_error_reported_ = false;
            }
        } catch (const std::exception& failure) {
            pass.schedules.emplace_back(report_failed_start(base::member(*schedule, "id"), failure));
        }
    }
}

// Records and starts each workflow in one transaction, so that none is lost in between.
bool Runner::start_workflows(const Moment& moment, bool is_online) {
    bool has_started = false;
    for (const std::string& id : find_due_workflows(*profile_.workspace.lock(), moment, is_online)) {
        try {
            const Json run = start_due_workflow(*profile_.workspace.lock(), profile_.folder, id, moment);
            if (run.is_null()) continue;
            has_started = true;
            notify_if_waiting(profile_, run);
        } catch (const std::exception& failure) {
            notify_failure("workflow-stopped", id, failure, workflows_route);
        }
    }
    if (has_started) {
        is_disk_error_reported_ = false;
        queue_.start_next();
    }
    return has_started;
}

Json Runner::finish_pass(Pass pass) {
    std::vector<std::future<Json>> outcomes;
    for (auto& started : pass.schedules) {
        outcomes.push_back(std::async(std::launch::async, [this, &started]() -> Json {
            if (Json* const failed = std::get_if<Json>(&started)) return *failed;
            Start& start = std::get<Start>(started);
            const Json id = base::member(start.schedule, "id");
            try {
                const Json task = execute(std::move(start));
                return task.is_null() ? Json() : Json{{"id", id}, {"taskId", base::member(task, "id")}};
            } catch (const std::exception& failure) {
                return report_failed_start(id, failure);
            }
        }));
    }
    Json fired = Json::array();
    for (std::future<Json>& outcome : outcomes) {
        Json item = outcome.get();
        if (!item.is_null()) fired.push_back(std::move(item));
    }
    if (pass.workflows) fired.push_back({{"workflows", true}});
    if (!fired.empty()) profile_.events("quarn:schedules-fired", fired);
    return fired;
}

Json Runner::execute(Start start) {
    Json task = complete_start(profile_, std::move(start), stop_.get_token());
    if (task.is_null()) notify_pages();
    if (base::text_equals(task, "status", "waiting-approval"))
        runs::announce_approval_request(profile_, task);
    if (base::text_equals(task, "status", "queued")) queue_.start_next();
    return task;
}

Json Runner::report_failed_start(const Json& id, const std::exception& failure) {
    notify_failure("plan-not-started", id.get_ref<const std::string&>(), failure, schedules_route);
    return {{"id", id}, {"error", failure.what()}};
}

void Runner::notify_failure(const char* title, std::string_view record, const std::exception& failure,
                            Json route) {
    // A start that can't be recorded is due again with every pass, so the user is told of the cause only
    // once.
    if (store::is_database_error(failure)) return notify_disk_error();
    std::string name;
    std::string language = "en";
    try {
        if (is_schedule_id(record) && was_reported_today(profile_, record, failure.what())) return;
        const auto db = profile_.workspace.lock();
        language = store::interface_language(*db);
        if (const Record stored = store::load_record(*db, Table::settings, record))
            name = base::text(*stored, "name");
    } catch (const Failure&) {
        // The notification works without the name and the language.
    }
    runs::notify(profile_, base::localize_text(language, title, {name}),
                 runs::localized_failure(language, failure.what()), std::move(route));
}

void Runner::notify_pages() {
    profile_.events("quarn:task-progress", {{"status", "schedules-updated"}});
}

void Runner::notify_disk_error() {
    if (is_disk_error_reported_.exchange(true)) return;
    const std::string language = store::interface_language(*profile_.workspace.lock());
    runs::notify(profile_, base::localize_text(language, "nothing-starts"),
                 base::localize_text(language, "nothing-starts-body"), schedules_route);
}

}  // namespace automation
