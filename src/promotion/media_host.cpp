#include "promotion/media_host.h"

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

Json outcome_of(const std::function<Json()>& work) {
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
    } else if (base::is_text(job, "status", "failed") && media_job_should_stop(db, base::text(job, "id"))) {
        job["status"] = "cancelled";  // the work has ended because the job is no longer wanted
    }
    save_record(db, Table::attachments, job);
    write.release();
    return job;
}

}  // namespace

MediaHost::MediaHost(const store::Profile& profile, Work work)
    : profile_(profile), work_(std::move(work)), nonce_(base::new_uuid()) {
    for (std::jthread& thread : threads_)
        thread = std::jthread{[this](const std::stop_token& stop) { serve(stop); }};
}

MediaHost::~MediaHost() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

Json MediaHost::start(const Json& request) {
    const auto db = profile_.workspace.lock();
    require_existing_project(*db, base::text(request, "projectId"));
    const Json job = new_media_job(request, ::getpid());
    save_media_job_if_room(*db, job);
    hand_over(job);
    return job;
}

void MediaHost::cancel(const std::string& id) {
    {
        const auto db = profile_.workspace.lock();
        if (!is_job(load_needed(*db, Table::attachments, id))) throw Failure{"Media job not found"};
        update_media_job(*db, id, {{"cancelRequested", true}});
    }
    profile_.active.stop(id, cancelled);
}

// Queues a job. Requires the workspace lock, so that no backup is restored before the job counts as active.
void MediaHost::hand_over(Json job) {
    store::ActiveWork::Entry entry = profile_.active.begin(std::string{base::text(job, "id")});
    {
        const std::lock_guard held{mutex_};
        waiting_.push_back({std::move(job), std::move(entry)});
    }
    wake_.notify_one();
}

void MediaHost::look() {
    const char* const records = store::name_of(Table::attachments);
    const auto db = profile_.workspace.lock();
    for (const std::string& id : profile_.active.keys(job_prefix)) {
        const std::string key = std::string{job_prefix} + id;
        if (media_job_should_stop(*db, key)) profile_.active.stop(key, cancelled);
    }
    // Later writes are left to the next look().
    const std::uint64_t version = db->version(records);
    if (seen_ == version) return;
    announce(*db);
    for (const Record& job : working_media_jobs(*db))
        sort_out(*db, *job);
    seen_ = version;
}

// Writes the record by which tool servers find the app. A restored backup may bring back an older one.
void MediaHost::announce(Connection& db) {
    const Record host = load_record(db, Table::attachments, host_id);
    if (host && base::is_text(*host, "nonce", nonce_)) return;
    save_anew(db, Table::attachments,
              {{"id", host_id},
               {"kind", "promotion-media-host"},
               {"ownerPid", ::getpid()},
               {"nonce", nonce_},
               {"createdAt", base::now_seconds()}});
}

void MediaHost::sort_out(Connection& db, const Json& job) {
    const std::string id{base::text(job, "id")};
    if (profile_.active.contains(id)) return;
    if (base::flag(job, "awaitingHost") && base::is_text(job, "hostNonce", nonce_)) {
        hand_over(
            update_media_job(db, id, {{"awaitingHost", false}, {"phase", "preparing"}, {"progress", 1}}));
    } else {
        update_media_job(db, id, {{"status", "failed"}, {"error", job_cut_off}});
    }
}

void MediaHost::serve(const std::stop_token& end_of_app) {
    while (true) {
        std::unique_lock held{mutex_};
        wake_.wait(held, end_of_app, [&]() NEEDS_LOCK(mutex_) { return !waiting_.empty(); });
        if (end_of_app.stop_requested()) return;
        const Started next = std::move(waiting_.front());
        waiting_.pop_front();
        held.unlock();
        carry_out(next, end_of_app);
    }
}

void MediaHost::carry_out(const Started& one, const std::stop_token& end_of_app) {
    const std::string id{base::text(one.job, "id")};
    const std::stop_callback ending{end_of_app, [&] { profile_.active.stop(id, "exit"); }};
    const std::stop_token stop = one.entry.stop();
    Json job = one.job;
    job.update(outcome_of([&] { return work_(profile_, job, stop); }));
    if (end_of_app.stop_requested() && !base::is_text(job, "status", "ready")) return;
    do {
        try {
            job = save_outcome(*profile_.workspace.lock(), job);
            break;
        } catch (const Failure&) {
            // Try again, as the disk may be full. Otherwise the next start marks the job as interrupted.
        }
    } while (base::wait(std::chrono::seconds{5}, end_of_app));
    profile_.events("quarn:media-progress", {{"id", id}, {"status", base::member(job, "status")}});
}

}  // namespace promotion
