#include "runs/queue.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "base/failure.h"
#include "base/redact.h"
#include "base/time.h"
#include "runs/after_run.h"
#include "runs/continuation.h"
#include "runs/new_status.h"
#include "runs/preparation.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"
#include "store/task_states.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_concurrent_runs = 6;

struct StartedTask {
    Json task;
    store::ActiveWork::Entry work;
};

struct Pass {
    std::vector<StartedTask> started;
    std::vector<Json> blocked;
};

// The agents and conversations in use, and the folders of runs that change files.
class Reservations {
  public:
    explicit Reservations(const std::vector<Json>& active) {
        for (const Json& task : active) {
            agents_.emplace(base::text(task, "agentId"));
            conversations_.emplace(base::text(task, "conversationId"));
            reserve_folder(task);
        }
        agents_.erase("");
        conversations_.erase("");
    }

    // Takes agent and conversation, even if only one of them is free, so that later tasks wait behind this
    // one. Returns whether both were free.
    bool reserve(const Json& task) {
        const bool agent = reserve_name(agents_, base::text(task, "agentId"));
        const bool conversation = reserve_name(conversations_, base::text(task, "conversationId"));
        return agent && conversation;
    }
    void release(const Json& task) {
        agents_.erase(std::string{base::text(task, "agentId")});
        conversations_.erase(std::string{base::text(task, "conversationId")});
    }
    void reserve_conversation(const Json& task) {
        reserve_name(conversations_, base::text(task, "conversationId"));
    }
    bool is_folder_free(const Json& task) const { return !folders_.contains(folder_of(task)); }
    void reserve_folder(const Json& task) {
        if (const std::string folder = folder_of(task); !folder.empty()) folders_.insert(folder);
    }

  private:
    static bool reserve_name(std::set<std::string>& reserved, std::string_view name) {
        return name.empty() || reserved.emplace(name).second;
    }
    static std::string folder_of(const Json& task) {
        if (!store::may_change_files(store::rights_of_run(task))) return {};
        return std::string{base::text(task, store::task::work_folder)};
    }
    std::set<std::string> agents_, conversations_, folders_;
};

// Sorts the tasks by age, with those that give way at the end. A task comes after its dependencies, since it
// would otherwise hold the agent that they need. It also comes after earlier messages of its conversation:
// the order of rows decides between equal times, which are in whole seconds, and if the clock was set back.
std::vector<Record> sort_by_creation(std::vector<Record> tasks) {
    std::map<std::string_view, double> times, conversations;
    for (const Record& task : tasks) {
        double time = base::number(*task, "createdAt");
        if (const std::string_view id = base::text(*task, "conversationId"); !id.empty())
            time = conversations[id] = std::max(time, conversations[id]);
        for (const std::string& dependency : base::texts(*task, "dependsOn")) {
            if (const auto known = times.find(dependency); known != times.end())
                time = std::max(time, known->second);
        }
        times.emplace(base::text(*task, "id"), time);
    }
    std::ranges::stable_sort(tasks, {}, [&](const Record& task) {
        return std::pair{store::purpose_of(*task).is_preemptible, times[base::text(*task, "id")]};
    });
    return tasks;
}

// `not_blocking`: the task waits, but later ones don't wait behind it. Its dependency may never complete, or
// is a further part of an answer or of a team's work, which needs the same agent.
enum class DependencyState { done, waiting, not_blocking, failed };

DependencyState check_dependencies(Connection& db, const Json& task) {
    DependencyState outcome = DependencyState::done;
    for (const Json& id : base::array(task, "dependsOn")) {
        const Record dependency =
            store::load_record(db, Table::tasks, id.is_string() ? id.get<std::string>() : "");
        // If the dependency is a part of common work, the user waits for the whole work.
        const bool is_part = dependency && store::purpose_of(*dependency).is_part;
        const Record parent_run = is_part ? store::load_parent_run(db, *dependency) : nullptr;
        const Record last = parent_run || !dependency ? parent_run : last_part(db, dependency);
        const std::string_view status = last ? base::text(*last, "status") : std::string_view{};
        if (std::ranges::count(store::unsuccessful_task_states, status) > 0) return DependencyState::failed;
        if (status == "completed") continue;
        if (!dependency || parent_run || base::text_equals(*dependency, "status", "completed")) {
            outcome = DependencyState::not_blocking;
        } else if (outcome == DependencyState::done) {
            outcome = DependencyState::waiting;
        }
    }
    return outcome;
}

Json block(Connection& db, Json task) {
    task["status"] = "blocked";
    task["error"] = "A dependency did not complete. Review and request a new run.";
    store::save_record(db, Table::tasks, task);
    return task;
}

// Adds the answers for which the task has waited. A request that the user has approved is sent as they saw
// it.
void add_awaited_answers(Connection& db, Json& task) {
    const Record approval = store::load_record_strict(db, Table::approvals, base::text(task, "id"));
    if (!approval || !base::text_equals(*approval, "permission", "agent-setting")) return;
    try {
        refresh_context(db, task);
    } catch (const Failure&) {
        // Continue with the messages that the task has.
    }
}

Json mark_running(Connection& db, Json task) {
    task["status"] = "running";
    task["startedAt"] = base::now_seconds();
    Json& logs = task["logs"];
    if (!logs.is_array()) throw Failure{"Invalid task log"};
    logs.push_back("Provider started");
    add_awaited_answers(db, task);
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot start queued task", [&] { savepoint.emplace(db, "queue_start"); });
    save_new_status(db, task);
    base::or_fail("Cannot finish queue start", [&] { savepoint->release(); });
    return task;
}

// Stops runs that give way to the task and use the same agent or conversation.
void preempt_runs(store::ActiveWork& active, const std::vector<Json>& preemptible, const Json& task) {
    if (store::purpose_of(task).is_preemptible) return;
    for (const Json& other : preemptible) {
        const auto has_same = [&](const char* member) {
            const std::string_view id = base::text(task, member);
            return !id.empty() && base::text_equals(other, member, id);
        };
        if (has_same("agentId") || has_same("conversationId"))
            active.stop(run_key(base::text(other, "id")), preempted);
    }
}

void start_if_ready(Connection& db, store::ActiveWork& active, const std::vector<Json>& preemptible,
                    const Json& task, Reservations& reservations, Pass& pass) {
    switch (check_dependencies(db, task)) {
        case DependencyState::waiting:
            return;
        case DependencyState::not_blocking:
            return reservations.release(task);
        case DependencyState::failed:
            pass.blocked.push_back(block(db, task));
            return reservations.release(task);
        case DependencyState::done:
            break;
    }
    Json now_running = mark_running(db, task);
    reservations.reserve_folder(now_running);
    preempt_runs(active, preemptible, now_running);
    pass.started.push_back({now_running, active.begin(run_key(base::text(task, "id")))});
}

// Starts all tasks that can start. `pass` has the results even if this throws. A task that can't be started
// doesn't hold up other agents.
void start_ready_tasks(Connection& db, store::ActiveWork& active, Pass& pass) {
    std::vector<Json> running;
    std::vector<Json> preemptible;
    for (const std::string& id : active.keys(run_key(""))) {
        const Record task = store::load_record(db, Table::tasks, id);
        if (!task || !base::text_equals(*task, "status", "running")) continue;
        (store::purpose_of(*task).is_preemptible ? preemptible : running).push_back(*task);
    }
    Reservations reservations{running};
    std::exception_ptr failure;
    for (const Record& waiting : sort_by_creation(
             find_records(db, Table::tasks, {.statuses = {"queued", "preparing-attachments"}}))) {
        if (running.size() + preemptible.size() + pass.started.size() >= max_concurrent_runs) break;
        const Json& task = *waiting;
        if (!base::text_equals(task, "status", "queued")) {
            // Its files are still being stored; later messages must wait.
            reservations.reserve_conversation(task);
            continue;
        }
        if (!reservations.reserve(task) || !reservations.is_folder_free(task)) continue;
        try {
            start_if_ready(db, active, preemptible, task, reservations, pass);
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
    }
    if (failure) std::rethrow_exception(failure);
}

}  // namespace

std::string run_key(std::string_view task_id) {
    return "run:" + std::string{task_id};
}

Queue::Queue(store::Profile& profile, Worker worker) : profile_(profile), worker_(std::move(worker)) {}

Queue::~Queue() {
    stop_source_.request_stop();
    std::list<std::jthread> threads;
    {
        const std::lock_guard lock{mutex_};
        threads.splice(threads.end(), threads_);
        threads.splice(threads.end(), finished_threads_);
    }
    for (const std::string& id : profile_.active.keys(run_key("")))
        profile_.active.stop(run_key(id), app_exit);
}

void Queue::start_next() {
    if (stop_source_.stop_requested()) return;
    Pass pass;
    try {
        const auto db = profile_.workspace.lock();
        start_ready_tasks(*db, profile_.active, pass);
    } catch (const std::exception& failure) {
        profile_.events("quarn:task-progress",
                        {{"status", "queue-error"}, {"error", base::redacted_summary(failure.what())}});
    }
    for (Json& task : pass.blocked) {
        execute_steps_without_run({profile_, *this, task});
        profile_.events("quarn:task-progress", {{"id", base::member(task, "id")}, {"status", "blocked"}});
    }
    for (StartedTask& one : pass.started)
        launch(std::move(one.task), std::move(one.work));
}

void Queue::launch(Json task, store::ActiveWork::Entry work) {
    std::list<std::jthread> ended;
    const std::lock_guard lock{mutex_};
    ended.splice(ended.end(), finished_threads_);
    if (stop_source_.stop_requested()) return;  // the next start of the app marks the task as interrupted
    threads_.emplace_front();
    const auto own = threads_.begin();
    *own = std::jthread{[this, own, task = std::move(task), work = std::move(work)]() mutable {
        worker_(std::move(task), std::move(work));
        const std::lock_guard lock{mutex_};
        if (!stop_source_.stop_requested()) finished_threads_.splice(finished_threads_.end(), threads_, own);
    }};
}

}  // namespace runs
