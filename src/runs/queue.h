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

// Starts approved tasks, the oldest first: at most six at once, one for each agent, each conversation and,
// where agents change files, each folder. Every started task has a thread of its own.
class Queue {
  public:
    // Carries a started task to its end, with all that follows from it.
    using Worker = std::function<void(Json task, store::ActiveWork::Entry work)>;

    Queue(store::Profile& profile, Worker worker);
    ~Queue();  // stops what runs and waits for it

    // Called by whoever may have changed what can start. Never waits for what it starts; a failure reaches
    // the front end as an event.
    void start_next();

    // Requested when the app ends: also what the person has stopped already ends then.
    std::stop_token end() const { return end_.get_token(); }

  private:
    void launch(Json task, store::ActiveWork::Entry work);

    store::Profile& profile_;
    Worker worker_;
    std::mutex mutex_;
    std::list<std::jthread> threads_ GUARDED_BY(mutex_);  // of runs under way
    std::list<std::jthread> ended_ GUARDED_BY(mutex_);    // to be joined by the next caller
    std::stop_source end_;
};

// The reason with which the app's own end stops a run.
inline constexpr const char* end_of_app = "exit";

// The reason with which other work stops a run that gives way to it (store/purposes.h).
inline constexpr const char* gave_way = "gave-way";

// The key under which a run counts as active work.
std::string run_key(std::string_view task_id);

}  // namespace runs
