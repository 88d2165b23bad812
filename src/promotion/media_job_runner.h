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
class MediaJobRunner {
  public:
    // Makes the copies that a job asks for. Returns their records as `outputs`, and in `error` what is
    // missing. Ends early on a stop request.
    using Work =
        std::function<Json(const store::Profile& profile, const Json& job, const std::stop_token& stop)>;

    MediaJobRunner(const store::Profile& profile, Work work);
    ~MediaJobRunner();  // stops running jobs; the next start marks them as interrupted
    MediaJobRunner(const MediaJobRunner&) = delete;

    Json start(const Json& request);  // returns the job's record; the work is done on another thread
    void cancel(const std::string& id);

    // Starts jobs that agents have requested, marks interrupted ones as failed and stops those that are no
    // longer wanted. Called regularly in the background.
    void run_pass();

  private:
    struct QueuedJob {
        Json job;
        store::ActiveWork::Entry entry;
    };
    void save_host_record(store::Connection& db);
    // Starts an unfinished job if a tool server created it for this app. Marks it as failed if nobody works
    // on it.
    void start_or_mark_interrupted(store::Connection& db, const Json& job);
    void enqueue(Json job);
    void run_jobs(const std::stop_token& app_exit);
    void execute_job(const QueuedJob& queued_job, const std::stop_token& app_exit);

    const store::Profile& profile_;
    const Work work_;
    const std::string nonce_;                    // identifies this start of the app
    std::optional<std::uint64_t> seen_version_;  // version of the records at the last run_pass()
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::deque<QueuedJob> waiting_ GUARDED_BY(mutex_);
    std::array<std::jthread, 2> threads_;  // last, because they use the members above
};

}  // namespace promotion
