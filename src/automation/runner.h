#pragma once

#include <atomic>
#include <future>
#include <list>
#include <mutex>

#include "automation/start.h"
#include "net/online.h"
#include "runs/queue.h"

namespace automation {

// Starts what is due. A pass notes the starts, which takes a moment; what they gather for their agents goes
// on beside it, each on a thread of its own.
class Runner {
  public:
    Runner(store::Profile& profile, runs::Queue& queue, bool (*is_online)() = net::is_online)
        : profile_(profile), queue_(queue), is_online_(is_online) {}
    ~Runner();  // what was not gathered yet is started again at the next start of the app

    void run(const std::stop_token& stop);  // looks every 30 seconds what is due

    // The same for what the clocks show, and waits for all that came of it: [{id, taskId} or {id, error},
    // {workflows: true}]. Empty while another pass looks.
    Json tick(const Moment& moment);

    // At once, whether it is due or not. Gives the task.
    Json start_now(std::string_view schedule);

    std::stop_token stop() const { return stop_.get_token(); }  // when the app ends

  private:
    struct Pass;
    void look();
    std::optional<Pass> begin_pass(const Moment& moment);
    Json finish_pass(Pass pass);
    bool switch_off_ended(const Moment& moment);
    void start_schedules(Pass& pass, const Moment& moment, bool is_online);
    bool start_workflows(const Moment& moment, bool is_online);
    Json carry_out(Start start);
    Json not_started(const Json& id, const std::exception& failure);  // told to the person, too
    void tell_failure(const char* title, std::string_view record, const std::exception& failure, Json place);
    void tell_of_disk();
    void tell_pages();  // what they show of schedules has changed without a task

    store::Profile& profile_;
    runs::Queue& queue_;
    bool (*const is_online_)();
    std::mutex looking_;  // one pass at a time
    std::stop_source stop_;
    std::mutex mutex_;
    std::list<std::future<void>> under_way_;
    std::atomic<bool> is_disk_told_ = false;  // until something could be saved again
};

}  // namespace automation
