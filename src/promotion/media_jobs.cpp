#include "promotion/media_jobs.h"

#include <algorithm>
#include <map>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/time.h"
#include "platform/process.h"
#include "store/records.h"

namespace promotion {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr int max_concurrent_jobs = 2;
constexpr std::size_t max_listed = 12;
constexpr std::size_t max_outputs = 48;

std::vector<Record> find_jobs(Connection& db, store::RecordFilter filter) {
    filter.id_prefix = job_prefix;
    std::vector<Record> jobs = find_records(db, Table::attachments, filter);
    std::erase_if(jobs, [](const Record& record) { return !is_media_job(record); });
    return jobs;
}

}  // namespace

bool run_may_use_job(Connection& db, const Json& task, const Json& job) {
    const std::string_view status = base::text(task, "status");
    if (status != "running" && status != "completed") return false;
    if (std::ranges::count(run_projects(task), base::text(job, "projectId")) == 0) return false;
    const Json& sources = base::member(job, "sources");
    return sources.is_array() && std::ranges::all_of(sources, [&](const Json& source) {
               const std::string id = source.is_string() ? source.get<std::string>() : "";
               return asset_granted_to_run(db, task, load_record(db, Table::attachments, id));
           });
}

std::vector<Record> working_media_jobs(Connection& db) {
    return find_jobs(db, {.statuses = {"working"}});
}

bool is_media_job(const Record& record) {
    return record && base::text_equals(*record, "kind", job_kind);
}

bool is_working(const Json& job) {
    return base::text_equals(job, "status", "working");
}

bool has_live_owner(const Json& record) {
    const Json& owner = base::member(record, "ownerPid");
    return owner.is_number_integer() &&
           platform::is_running(owner.get<std::int64_t>(), base::integer(record, "createdAt"));
}

Json new_media_job(Json request, const Json& owner) {
    if (!request.is_object()) throw Failure{"Choose an existing project"};
    request["id"] = std::string{job_prefix} + base::new_uuid();
    request["kind"] = job_kind;
    request["status"] = "working";
    request["progress"] = 0;
    request["createdAt"] = base::now_seconds();
    request["ownerPid"] = owner;
    return request;
}

void save_media_job_if_room(Connection& db, const Json& job) {
    MediaWrite write{db};
    const auto working = std::ranges::count_if(working_media_jobs(db),
                                               [](const Record& other) { return has_live_owner(*other); });
    if (working >= max_concurrent_jobs) throw Failure{"Two media jobs are already running"};
    save_record(db, Table::attachments, job);
    write.release();
}

Json create_media_job(Connection& db, Json request) {
    require_existing_project(db, base::text(request, "projectId"));
    const Record host = load_record(db, Table::attachments, host_id);
    if (!host || !has_live_owner(*host)) throw Failure{"Open Tavrel to prepare media"};
    Json job = new_media_job(std::move(request), base::member(*host, "ownerPid"));
    job["phase"] = "queued";
    job["hostNonce"] = base::member(*host, "nonce");
    job["awaitingHost"] = true;
    job["agentId"] = agent_of_run(db, base::member(job, "runId"));
    save_media_job_if_room(db, job);
    return job;
}

Json load_media_job(Connection& db, std::string_view id) {
    const auto load = [&] {
        const Record job = load_record_strict(db, Table::attachments, id);
        if (!is_media_job(job)) throw Failure{"Media job not found"};
        return *job;
    };
    const auto is_interrupted = [](const Json& job) { return is_working(job) && !has_live_owner(job); };
    Json job = load();
    if (!is_interrupted(job)) return job;
    MediaWrite write{db};
    job = load();  // the job may have finished just before the app ended
    if (is_interrupted(job)) {
        job["status"] = "failed";
        job["error"] = job_interrupted_message;
        save_record(db, Table::attachments, job);
    }
    write.release();
    return job;
}

Json list_media_jobs(Connection& db, const char* member, std::string_view id) {
    std::vector<Record> jobs = find_jobs(db, {});
    std::erase_if(jobs, [&](const Record& job) { return !base::text_equals(*job, member, id); });
    std::ranges::stable_sort(jobs, std::ranges::greater{},
                             [](const Record& job) { return base::integer(*job, "createdAt"); });
    if (jobs.size() > max_listed) jobs.resize(max_listed);
    Json list = Json::array();
    for (const Record& job : jobs)
        list.push_back(load_media_job(db, base::text(*job, "id")));
    return list;
}

Json run_outputs(Connection& db, std::string_view run) {
    const Record task = load_record_strict(db, Table::tasks, run);
    if (!task) throw Failure{"Media run is unavailable"};
    std::vector<Json> finished;
    for (const Record& job : find_jobs(db, {.statuses = {"ready"}})) {
        if (base::text_equals(*job, "runId", run)) finished.push_back(base::member(*job, "id"));
    }
    Json outputs = Json::array();
    for (const std::string& project : run_projects(*task)) {
        for (const Record& copy : project_copies(db, project)) {
            if (outputs.size() == max_outputs) return outputs;
            if (base::text_equals(*copy, "runId", run) &&
                std::ranges::count(finished, base::member(*copy, "mediaJobId")) > 0)
                outputs.push_back(*copy);
        }
    }
    return outputs;
}

Json list_project_media(Connection& db, std::string_view project) {
    // By copy id. The first job that lists a copy has made it.
    std::map<std::string_view, const Json*> jobs_by_output;
    const std::vector<Record> jobs = find_jobs(db, {.project = project});
    for (const Record& job : jobs) {
        for (const Json& output : base::array(*job, "outputs"))
            jobs_by_output.emplace(base::text(output, "id"), job.get());
    }
    Json list = Json::array();
    for (const Record& copy : project_copies(db, project)) {
        Json& listed = list.emplace_back(*copy);
        const auto job_of_copy = jobs_by_output.find(base::text(*copy, "id"));
        if (job_of_copy != jobs_by_output.end()) {
            listed["mediaJobId"] = base::member(*job_of_copy->second, "id");
            listed["outputReady"] = base::text_equals(*job_of_copy->second, "status", "ready");
        } else if (base::member(listed, "mediaJobId").is_string()) {
            listed["outputReady"] = false;
        }
    }
    return list;
}

Json update_media_job(Connection& db, std::string_view id, const Json& changes) {
    MediaWrite write{db};
    const Record stored = load_record(db, Table::attachments, id);
    if (!stored) return nullptr;
    Json job = *stored;
    job.update(changes);
    save_record(db, Table::attachments, job);
    write.release();
    return job;
}

bool media_job_should_stop(Connection& db, std::string_view id) {
    try {
        const Record job = load_record_strict(db, Table::attachments, id);
        if (!job || base::flag(*job, "cancelRequested")) return true;
        const auto run = base::optional_text(*job, "runId");
        if (!run) return false;
        const Record task = load_record_strict(db, Table::tasks, *run);
        return !task || !run_may_use_job(db, *task, *job);
    } catch (const Failure&) {
        return true;  // permissions can't be checked
    }
}

}  // namespace promotion
