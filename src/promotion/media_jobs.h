#pragma once

#include <string_view>
#include <vector>

#include "promotion/media_store.h"

// A media job makes new copies out of those of a project. Its record is the request (`projectId`, `sources`,
// `formats`, `options`, and `runId` when an agent asked for it) with what has become of it: `status`
// "working", then "ready" with `outputs`, "failed" or "cancelled" with `error`. A ready one has that when
// some photos were left out. The app does the work (media_host.h). What was cut off with it says so, and is
// never begun again by itself.
namespace promotion {

inline constexpr std::string_view job_prefix = "media-job-";
inline constexpr const char* host_id = "promotion-media-runtime-host";  // the record of the running app
inline constexpr const char* job_cut_off =
    "Media preparation was interrupted. Start a new job; nothing is automatically replayed";

// For tool servers: hands a request to the running app. Gives the job's record.
Json create_media_job(store::Connection& db, Json request);

// The job as it stands; one whose app has ended is marked as cut off first.
Json load_media_job(store::Connection& db, std::string_view id);

// The newest 12 jobs that have this in `member`: "projectId" or "runId".
Json list_media_jobs(store::Connection& db, const char* member, std::string_view id);

// The copies that a run's finished jobs have made, at most 48.
Json run_outputs(store::Connection& db, std::string_view run);

// A project's copies. Of those that a job made `outputReady` says whether it ended well.
Json list_project_media(store::Connection& db, std::string_view project);

// The record of a job that `owner`, a process, will carry out. To save it fails while two others are worked
// on.
Json new_media_job(Json request, const Json& owner);
void save_media_job_if_room(store::Connection& db, const Json& job);

// Those that say that they are worked on. All others may be many, and hold long transcripts.
std::vector<store::Record> working_media_jobs(store::Connection& db);

bool is_job(const store::Record& record);  // false for none
bool is_working(const Json& job);          // says its record; its app may be gone
bool has_live_owner(const Json& record);   // of a job, or of the app itself

// Whether a run that was not stopped may use the job's project and all that the job is made of.
bool run_may_use_job(store::Connection& db, const Json& task, const Json& job);

// Changes the record as it stands now and gives it; null when it is gone.
Json update_media_job(store::Connection& db, std::string_view id, const Json& changes);

// Whether nobody wants the job any more: it was cancelled or removed, or its run may not use the media now.
bool media_job_should_stop(store::Connection& db, std::string_view id);

}  // namespace promotion
