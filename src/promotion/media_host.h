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

// Runs media jobs, two at a time: those that the user starts, and those that agents request through their
// tool servers. Reports progress to the front end as "quarn:media-progress".
class MediaHost {
  public:
    // Makes the copies that a job asks for. Returns their records as `outputs`, and in `error` what is
    // missing. Ends early on a stop request.
    using Work =
        std::function<Json(const store::Profile& profile, const Json& job, const std::stop_token& stop)>;

    MediaHost(const store::Profile& profile, Work work);
    ~MediaHost();  // stops running jobs; the next start marks them as interrupted
    MediaHost(const MediaHost&) = delete;

    Json start(const Json& request);  // returns the job's record; the work is done on another thread
    void cancel(const std::string& id);

    // Starts jobs that agents have requested, marks interrupted ones as failed and stops those that are no
    // longer wanted. Called regularly in the background.
    void look();

  private:
    struct Started {
        Json job;
        store::ActiveWork::Entry entry;
    };
    void announce(store::Connection& db);
    // Starts an unfinished job if a tool server created it for this app. Marks it as failed if nobody works
    // on it.
    void sort_out(store::Connection& db, const Json& job);
    void hand_over(Json job);
    void serve(const std::stop_token& end_of_app);
    void carry_out(const Started& one, const std::stop_token& end_of_app);

    const store::Profile& profile_;
    const Work work_;
    const std::string nonce_;            // identifies this start of the app
    std::optional<std::uint64_t> seen_;  // version of the records at the last look()
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::deque<Started> waiting_ GUARDED_BY(mutex_);
    std::array<std::jthread, 2> threads_;  // last, because they use the members above
};

}  // namespace promotion
