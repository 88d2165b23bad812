#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "base/guarded.h"
#include "promotion/media_jobs.h"

namespace promotion {

// Carries out media jobs, two at a time: those that the person starts, and those that agents have written
// down in their tool servers. The front end hears "quarn:media-progress".
class MediaHost {
  public:
    // Makes the copies that a job asks for and gives their records as `outputs`, with an `error` that says
    // what is missing. Ends early when it is told to stop.
    using Work =
        std::function<Json(const store::Profile& profile, const Json& job, const std::stop_token& stop)>;

    MediaHost(const store::Profile& profile, Work work);
    ~MediaHost();  // stops what runs; the next start says that it was cut off
    MediaHost(const MediaHost&) = delete;

    Json start(const Json& request);  // goes on beside; gives the job's record
    void cancel(const std::string& id);

    // Takes what agents ask for, marks what was cut off and stops what nobody wants any more. For the app's
    // background.
    void look();

  private:
    struct Started {
        Json job;
        store::ActiveWork::Entry entry;
    };
    void announce(store::Connection& db);
    void sort_out(store::Connection& db, const Json& job);
    void hand_over(Json job);
    void serve(const std::stop_token& end_of_app);
    void carry_out(const Started& one, const std::stop_token& end_of_app);

    const store::Profile& profile_;
    const Work work_;
    const std::string nonce_;            // of this start of the app
    std::optional<std::uint64_t> seen_;  // what the last look has seen of the records
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::deque<Started> waiting_ GUARDED_BY(mutex_);
    std::array<std::jthread, 2> threads_;  // last: they work with what stands above
};

}  // namespace promotion
