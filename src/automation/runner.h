#pragma once

#include <atomic>
#include <future>
#include <list>
#include <mutex>

#include "automation/start.h"
#include "net/online.h"
#include "runs/queue.h"

namespace automation {

// Starts schedules and workflows that are due. A pass only records the starts, which is quick. Gathering the
// context for the agents continues in the background, on a thread for each start.
class Runner {
  public:
    Runner(store::Profile& profile, runs::Queue& queue, bool (*is_online)() = net::is_online)
        : profile_(profile), queue_(queue), is_online_(is_online) {}
    ~Runner();  // interrupted starts are repeated at the next start of the app

    void run(const std::stop_token& stop);  // runs a pass every 30 seconds

    // Runs a single pass for the given time and waits until its tasks are created. Returns [{id, taskId} or
    // {id, error}, {workflows: true}], empty if another pass is in progress.
    Json tick(const Moment& moment);

    // Starts the schedule at once, whether it is due or not, and returns the task.
    Json start_now(std::string_view schedule);

    std::stop_token stop_token() const { return stop_.get_token(); }  // requested when the app ends

  private:
    struct Pass;
    void run_pass();
    std::optional<Pass> begin_pass(const Moment& moment);
    Json finish_pass(Pass pass);
    bool disable_ended_schedules(const Moment& moment);
    void start_schedules(Pass& pass, const Moment& moment, bool is_online);
    bool start_workflows(const Moment& moment, bool is_online);
    Json execute(Start start);
    Json report_failed_start(const Json& id, const std::exception& failure);  // also notifies the user
    void notify_failure(const char* title, std::string_view record, const std::exception& failure,
                        Json route);
    void notify_disk_error();
    void notify_pages();  // reports changes of schedules without a new task

    store::Profile& profile_;
    runs::Queue& queue_;
    bool (*const is_online_)();
    std::mutex pass_mutex_;  // held during a pass
    std::stop_source stop_;
    std::mutex mutex_;
    std::list<std::future<void>> running_starts_;
    std::atomic<bool> is_disk_error_reported_ = false;  // reset when a start can be saved again
};

}  // namespace automation
