#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

#include "base/guarded.h"
#include "store/active_work.h"
#include "store/profile.h"

namespace runs {

// Starts approved tasks, the oldest first. At most six run at once, and only one for each agent, each
// conversation and each folder in which agents change files. Each task runs on a thread of its own.
class Queue {
  public:
    // Runs a started task to its end, with all steps that follow.
    using Worker = std::function<void(Json task, store::ActiveWork::Entry work)>;

    Queue(store::Profile& profile, Worker worker);
    ~Queue();  // stops all runs and waits for them

    // Starts waiting tasks. Call after any change that may permit one to start. Doesn't wait for the tasks.
    // Failures are sent to the front end as an event.
    void start_next();

    // Requested when the app ends. Also ends work that continues after the user has stopped a run.
    std::stop_token stop_token() const { return stop_source_.get_token(); }

  private:
    void launch(Json task, store::ActiveWork::Entry work);

    store::Profile& profile_;
    Worker worker_;
    std::mutex mutex_;
    std::list<std::jthread> threads_ GUARDED_BY(mutex_);           // running tasks
    std::list<std::jthread> finished_threads_ GUARDED_BY(mutex_);  // joined by the next launch()
    std::stop_source stop_source_;
};

// Stop reason of a run that ends with the app.
inline constexpr const char* app_exit = "exit";

// Stop reason of a run that gives way to other work (store/purposes.h).
inline constexpr const char* preempted = "gave-way";

// Key of a run in store::ActiveWork.
std::string run_key(std::string_view task_id);

}  // namespace runs
