#pragma once

#include <string_view>
#include <vector>

#include "promotion/media_store.h"

// A media job makes new copies from existing ones of a project. Its record contains the request (`projectId`,
// `sources`, `formats`, `options`, and `runId` if it is from an agent) and the outcome: `status` is
// "working", then "ready" with `outputs`, or "failed" or "cancelled" with `error`. A ready job also has an
// `error` if photos were left out. The app does the work (media_job_runner.h). Jobs that are interrupted when
// it ends are marked as failed and never restarted automatically.
namespace promotion {

inline constexpr std::string_view job_prefix = "media-job-";
inline constexpr const char* host_id = "promotion-media-runtime-host";  // id of the running app's record
inline constexpr const char* job_interrupted_message =
    "Media preparation was interrupted. Start a new job; nothing is automatically replayed";

// Hands a request to the running app and returns the job's record. For tool servers.
Json create_media_job(store::Connection& db, Json request);

// Returns the job. If the app that worked on it has ended, marks it as interrupted first.
Json load_media_job(store::Connection& db, std::string_view id);

// Returns the newest 12 jobs with this id in `member`, which is "projectId" or "runId".
Json list_media_jobs(store::Connection& db, const char* member, std::string_view id);

// Returns the copies that the run's finished jobs have made, at most 48.
Json run_outputs(store::Connection& db, std::string_view run);

// Returns a project's copies. Those made by a job have `outputReady`, which tells whether it has succeeded.
Json list_project_media(store::Connection& db, std::string_view project);

// Returns the record of a new job. `owner` is the id of the process that will do the work. Saving the record
// fails while two other jobs are running.
Json new_media_job(Json request, const Json& owner);
void save_media_job_if_room(store::Connection& db, const Json& job);

// Returns the jobs whose status is "working". There may be many others, with long transcripts.
std::vector<store::Record> working_media_jobs(store::Connection& db);

bool is_media_job(const store::Record& record);  // false for null
bool is_working(const Json& job);                // according to its record; the app may have ended since
bool has_live_owner(const Json& record);         // whether the process in `ownerPid` is running

// Whether the run is running or completed, and may use the job's project and all its sources.
bool run_may_use_job(store::Connection& db, const Json& task, const Json& job);

// Changes members of the stored record and returns it, null if it no longer exists.
Json update_media_job(store::Connection& db, std::string_view id, const Json& changes);

// Whether the job is no longer wanted: it was cancelled or deleted, or its run may no longer use the media.
bool media_job_should_stop(store::Connection& db, std::string_view id);

}  // namespace promotion
