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

constexpr std::size_t most_at_once = 6;

struct Started {
    Json task;
    store::ActiveWork::Entry work;
};

struct Pass {
    std::vector<Started> started;
    std::vector<Json> blocked;
};

// The agents and conversations in use, and the folders of runs that change files.
class Claims {
  public:
    explicit Claims(const std::vector<Json>& active) {
        for (const Json& task : active) {
            agents_.emplace(base::text(task, "agentId"));
            conversations_.emplace(base::text(task, "conversationId"));
            take_folder(task);
        }
        agents_.erase("");
        conversations_.erase("");
    }

    // Takes agent and conversation, even if only one of them is free, so that later tasks wait behind this
    // one. Returns whether both were free.
    bool take(const Json& task) {
        const bool agent = take_name(agents_, base::text(task, "agentId"));
        const bool conversation = take_name(conversations_, base::text(task, "conversationId"));
        return agent && conversation;
    }
    void give_back(const Json& task) {
        agents_.erase(std::string{base::text(task, "agentId")});
        conversations_.erase(std::string{base::text(task, "conversationId")});
    }
    void hold_conversation(const Json& task) {
        take_name(conversations_, base::text(task, "conversationId"));
    }
    bool is_folder_free(const Json& task) const { return !folders_.contains(folder_of(task)); }
    void take_folder(const Json& task) {
        if (const std::string folder = folder_of(task); !folder.empty()) folders_.insert(folder);
    }

  private:
    static bool take_name(std::set<std::string>& taken, std::string_view name) {
        return name.empty() || taken.emplace(name).second;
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
std::vector<Record> in_order_of_creation(std::vector<Record> tasks) {
    std::map<std::string_view, double> times, conversations;
    for (const Record& task : tasks) {
        double time = base::number(*task, "createdAt");
        if (const std::string_view id = base::text(*task, "conversationId"); !id.empty())
            time = conversations[id] = std::max(time, conversations[id]);
        for (const std::string& needed : base::texts(*task, "dependsOn")) {
            if (const auto known = times.find(needed); known != times.end())
                time = std::max(time, known->second);
        }
        times.emplace(base::text(*task, "id"), time);
    }
    std::ranges::stable_sort(tasks, {}, [&](const Record& task) {
        return std::pair{store::purpose_of(*task).gives_way, times[base::text(*task, "id")]};
    });
    return tasks;
}

// `aside`: the task waits, but later ones don't wait behind it. Its dependency may never complete, or is a
// further part of an answer or of a team's work, which needs the same agent.
enum class Dependencies { done, waiting, aside, failed };

Dependencies dependencies_of(Connection& db, const Json& task) {
    Dependencies outcome = Dependencies::done;
    for (const Json& id : base::array(task, "dependsOn")) {
        const Record needed =
            store::load_record(db, Table::tasks, id.is_string() ? id.get<std::string>() : "");
        // If the dependency is a part of common work, the user waits for the whole work.
        const bool is_part = needed && store::purpose_of(*needed).is_part;
        const Record whole = is_part ? store::common_work(db, *needed) : nullptr;
        const Record last = whole || !needed ? whole : last_part(db, needed);
        const std::string_view status = last ? base::text(*last, "status") : std::string_view{};
        if (std::ranges::count(store::fruitless_task_states, status) > 0) return Dependencies::failed;
        if (status == "completed") continue;
        if (!needed || whole || base::is_text(*needed, "status", "completed")) {
            outcome = Dependencies::aside;
        } else if (outcome == Dependencies::done) {
            outcome = Dependencies::waiting;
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
void bring_up_to_date(Connection& db, Json& task) {
    const Record approval = store::load_needed(db, Table::approvals, base::text(task, "id"));
    if (!approval || !base::is_text(*approval, "permission", "agent-setting")) return;
    try {
        renew_context(db, task);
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
    bring_up_to_date(db, task);
    std::optional<store::Savepoint> savepoint;
    base::or_say("Cannot start queued task", [&] { savepoint.emplace(db, "queue_start"); });
    save_new_status(db, task);
    base::or_say("Cannot finish queue start", [&] { savepoint->release(); });
    return task;
}

// Stops runs that give way to the task and use the same agent or conversation.
void clear_the_way(store::ActiveWork& active, const std::vector<Json>& yielding, const Json& task) {
    if (store::purpose_of(task).gives_way) return;
    for (const Json& other : yielding) {
        const auto has_same = [&](const char* member) {
            const std::string_view id = base::text(task, member);
            return !id.empty() && base::is_text(other, member, id);
        };
        if (has_same("agentId") || has_same("conversationId"))
            active.stop(run_key(base::text(other, "id")), gave_way);
    }
}

void start_if_ready(Connection& db, store::ActiveWork& active, const std::vector<Json>& yielding,
                    const Json& task, Claims& claims, Pass& pass) {
    switch (dependencies_of(db, task)) {
        case Dependencies::waiting:
            return;
        case Dependencies::aside:
            return claims.give_back(task);
        case Dependencies::failed:
            pass.blocked.push_back(block(db, task));
            return claims.give_back(task);
        case Dependencies::done:
            break;
    }
    Json now_running = mark_running(db, task);
    claims.take_folder(now_running);
    clear_the_way(active, yielding, now_running);
    pass.started.push_back({now_running, active.begin(run_key(base::text(task, "id")))});
}

// Starts all tasks that can start. `pass` has the results even if this throws. A task that can't be started
// doesn't hold up other agents.
void start_what_can_start(Connection& db, store::ActiveWork& active, Pass& pass) {
    std::vector<Json> running;
    std::vector<Json> yielding;
    for (const std::string& id : active.keys(run_key(""))) {
        const Record task = store::load_record(db, Table::tasks, id);
        if (!task || !base::is_text(*task, "status", "running")) continue;
        (store::purpose_of(*task).gives_way ? yielding : running).push_back(*task);
    }
    Claims claims{running};
    std::exception_ptr failure;
    for (const Record& waiting : in_order_of_creation(
             find_records(db, Table::tasks, {.statuses = {"queued", "preparing-attachments"}}))) {
        if (running.size() + yielding.size() + pass.started.size() >= most_at_once) break;
        const Json& task = *waiting;
        if (!base::is_text(task, "status", "queued")) {
            claims.hold_conversation(task);  // its files are still being stored; later messages must wait
            continue;
        }
        if (!claims.take(task) || !claims.is_folder_free(task)) continue;
        try {
            start_if_ready(db, active, yielding, task, claims, pass);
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
    end_.request_stop();
    std::list<std::jthread> threads;
    {
        const std::lock_guard held{mutex_};
        threads.splice(threads.end(), threads_);
        threads.splice(threads.end(), ended_);
    }
    for (const std::string& id : profile_.active.keys(run_key("")))
        profile_.active.stop(run_key(id), end_of_app);
}

void Queue::start_next() {
    if (end_.stop_requested()) return;
    Pass pass;
    try {
        const auto db = profile_.workspace.lock();
        start_what_can_start(*db, profile_.active, pass);
    } catch (const std::exception& failure) {
        profile_.events("quarn:task-progress",
                        {{"status", "queue-error"}, {"error", base::redacted_summary(failure.what())}});
    }
    for (Json& task : pass.blocked) {
        take_steps_without_run({profile_, *this, task});
        profile_.events("quarn:task-progress", {{"id", base::member(task, "id")}, {"status", "blocked"}});
    }
    for (Started& one : pass.started)
        launch(std::move(one.task), std::move(one.work));
}

void Queue::launch(Json task, store::ActiveWork::Entry work) {
    std::list<std::jthread> ended;
    const std::lock_guard held{mutex_};
    ended.splice(ended.end(), ended_);
    if (end_.stop_requested()) return;  // the next start of the app marks the task as interrupted
    threads_.emplace_front();
    const auto own = threads_.begin();
    *own = std::jthread{[this, own, task = std::move(task), work = std::move(work)]() mutable {
        worker_(std::move(task), std::move(work));
        const std::lock_guard lock{mutex_};
        if (!end_.stop_requested()) ended_.splice(ended_.end(), threads_, own);
    }};
}

}  // namespace runs
