#include "promotion/media_job_runner.h"

#include <unistd.h>

#include "base/background.h"
#include "base/failure.h"
#include "base/guarded.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/records.h"

namespace promotion {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* cancelled = "Media preparation cancelled";

Json run_work(const std::function<Json()>& work) {
    try {
        Json outcome = work();
        outcome.update({{"status", "ready"}, {"progress", 100}});
        return outcome;
    } catch (const Failure& failure) {
        return {{"status", "failed"}, {"error", failure.what()}};
    } catch (const std::exception&) {
        return {{"status", "failed"}, {"error", "Media worker failed; the original files are unchanged"}};
    }
}

// Saves the outcome of a job and returns its record. A job that was cancelled in the meantime gets no
// outputs, and a deleted one is not saved again.
Json save_outcome(Connection& db, Json job) {
    MediaWrite write{db};
    const Record stored = load_record(db, Table::attachments, base::text(job, "id"));
    if (!stored) return job;
    if (base::flag(*stored, "cancelRequested")) {
        job["status"] = "cancelled";
        job["error"] = cancelled;
        job.erase("outputs");
    } else if (base::text_equals(job, "status", "failed") &&
               media_job_should_stop(db, base::text(job, "id"))) {
        job["status"] = "cancelled";  // the work has ended because the job is no longer wanted
    }
    save_record(db, Table::attachments, job);
    write.release();
    return job;
}

}  // namespace

MediaJobRunner::MediaJobRunner(const store::Profile& profile, Work work)
    : profile_(profile), work_(std::move(work)), nonce_(base::new_uuid()) {
    for (std::jthread& thread : threads_)
        thread = std::jthread{[this](const std::stop_token& stop) { run_jobs(stop); }};
}

MediaJobRunner::~MediaJobRunner() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

Json MediaJobRunner::start(const Json& request) {
    const auto db = profile_.workspace.lock();
    require_existing_project(*db, base::text(request, "projectId"));
    const Json job = new_media_job(request, ::getpid());
    save_media_job_if_room(*db, job);
    enqueue(job);
    return job;
}

void MediaJobRunner::cancel(const std::string& id) {
    {
        const auto db = profile_.workspace.lock();
        if (!is_media_job(load_record_strict(*db, Table::attachments, id)))
            throw Failure{"Media job not found"};
        update_media_job(*db, id, {{"cancelRequested", true}});
    }
    profile_.active.stop(id, cancelled);
}

// Queues a job. Requires the workspace lock, so that no backup is restored before the job counts as active.
void MediaJobRunner::enqueue(Json job) {
    store::ActiveWork::Entry entry = profile_.active.begin(std::string{base::text(job, "id")});
    {
        const std::lock_guard lock{mutex_};
        waiting_.push_back({std::move(job), std::move(entry)});
    }
    wake_.notify_one();
}

void MediaJobRunner::run_pass() {
    const char* const records = store::name_of(Table::attachments);
    const auto db = profile_.workspace.lock();
    for (const std::string& id : profile_.active.keys(job_prefix)) {
        const std::string key = std::string{job_prefix} + id;
        if (media_job_should_stop(*db, key)) profile_.active.stop(key, cancelled);
    }
    // Later writes are left to the next run_pass().
    const std::uint64_t version = db->version(records);
    if (seen_version_ == version) return;
    save_host_record(*db);
    for (const Record& job : working_media_jobs(*db))
        start_or_mark_interrupted(*db, *job);
    seen_version_ = version;
}

// Writes the record by which tool servers find the app. A restored backup may bring back an older one.
void MediaJobRunner::save_host_record(Connection& db) {
    const Record host = load_record(db, Table::attachments, host_id);
    if (host && base::text_equals(*host, "nonce", nonce_)) return;
    force_save_record(db, Table::attachments,
                      {{"id", host_id},
                       {"kind", "promotion-media-host"},
                       {"ownerPid", ::getpid()},
                       {"nonce", nonce_},
                       {"createdAt", base::now_seconds()}});
}

void MediaJobRunner::start_or_mark_interrupted(Connection& db, const Json& job) {
    const std::string id{base::text(job, "id")};
    if (profile_.active.contains(id)) return;
    if (base::flag(job, "awaitingHost") && base::text_equals(job, "hostNonce", nonce_)) {
        enqueue(update_media_job(db, id, {{"awaitingHost", false}, {"phase", "preparing"}, {"progress", 1}}));
    } else {
        update_media_job(db, id, {{"status", "failed"}, {"error", job_interrupted_message}});
    }
}

void MediaJobRunner::run_jobs(const std::stop_token& app_exit) {
    while (true) {
        std::unique_lock lock{mutex_};
        wake_.wait(lock, app_exit, [&]() NEEDS_LOCK(mutex_) { return !waiting_.empty(); });
        if (app_exit.stop_requested()) return;
        const QueuedJob next = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        execute_job(next, app_exit);
    }
}

void MediaJobRunner::execute_job(const QueuedJob& queued_job, const std::stop_token& app_exit) {
    const std::string id{base::text(queued_job.job, "id")};
    const std::stop_callback exit_callback{app_exit, [&] { profile_.active.stop(id, "exit"); }};
    const std::stop_token stop = queued_job.entry.stop();
    Json job = queued_job.job;
    job.update(run_work([&] { return work_(profile_, job, stop); }));
    if (app_exit.stop_requested() && !base::text_equals(job, "status", "ready")) return;
    do {
        try {
            job = save_outcome(*profile_.workspace.lock(), job);
            break;
        } catch (const Failure&) {
            // Try again, as the disk may be full. Otherwise the next start marks the job as interrupted.
        }
    } while (base::wait(std::chrono::seconds{5}, app_exit));
    profile_.events("quarn:media-progress", {{"id", id}, {"status", base::member(job, "status")}});
}

}  // namespace promotion
