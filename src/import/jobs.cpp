#include "import/jobs.h"

#include <algorithm>

#include "accounts/import_account.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "import/chat_record.h"
#include "import/local_work.h"
#include "import/sessions.h"
#include "store/disk_space.h"
#include "store/health/backup_reader.h"
#include "store/health/copies.h"
#include "store/imports/steps.h"
#include "store/records.h"
#include "store/settings.h"

namespace imports {

namespace {

namespace fs = std::filesystem;
using store::Table;

constexpr const char* not_ready = "Import is not ready for confirmation";

void check_source(std::string_view source) {
    static constexpr std::string_view sources[] = {"openai", "anthropic",   "gemini",
                                                   "codex",  "claude-code", tavrel_source};
    if (std::ranges::count(sources, source) == 0) throw Failure{"Choose a supported export provider"};
}

fs::path check_file(const fs::path& chosen) {
    static constexpr std::string_view secrets[] = {"auth.json", "config.json", "settings.json",
                                                   "credentials.json", ".credentials.json"};
    const fs::path path =
        base::or_fail("The selected file no longer exists", [&] { return fs::canonical(chosen); });
    std::error_code error;
    if (!fs::is_regular_file(path, error)) throw Failure{"Select an export file"};
    if (std::ranges::count(secrets, base::lower(path.filename().native())) > 0)
        throw Failure{"Authentication and configuration files cannot be imported"};
    return path;
}

Json new_record(std::string_view provider, const std::string& account, const std::string& file) {
    return {{"id", base::new_uuid()},
            {"accountId", account},
            {"provider", provider},
            {"filename", base::is_utf8(file) ? file : "export"},
            {"status", "analyzing"},
            {"count", 0},
            {"messages", 0},
            {"skipped", 0},
            {"warnings", Json::array()},
            {"createdAt", base::now_seconds()}};
}

void set_progress(Json& record, const Progress& progress) {
    record["count"] = progress.count;
    record["messages"] = progress.messages;
    record["skipped"] = progress.skipped;
}

// Returns the path of the backup, nullopt if a very large workspace doesn't fit on the disk twice. The import
// still runs then, since it is committed completely or not at all.
std::optional<std::string> back_up_workspace(const fs::path& workspace) {
    std::error_code error;
    const std::uintmax_t size = fs::file_size(workspace, error);
    if (size > health::max_backup_bytes && !store::has_disk_space(workspace, size)) return std::nullopt;
    return health::make_safety_copy(workspace).string();
}

std::string failure_message(const std::exception& failure, const fs::path& workspace) {
    const bool is_disk = store::is_database_error(failure) && !store::has_disk_space(workspace, 0);
    return is_disk ? store::disk_full_failure : failure.what();
}

}  // namespace

Jobs::~Jobs() {
    const std::lock_guard lock{mutex_};
    is_shutting_down_ = true;
    if (current_) current_->is_cancelled = true;
}

// The caller holds the workspace lock, so that no restore begins meanwhile.
Jobs::Job Jobs::start(store::Connection& db, const Json& record) {
    const std::lock_guard lock{mutex_};
    if (current_) throw Failure{"Finish or cancel the current import first"};
    auto job = std::make_shared<JobState>();
    job->id = base::text(record, "id");
    save_record(db, Table::import_jobs, record);
    job->entry.emplace(profile_.active.begin("import:" + job->id));
    return current_ = std::move(job);
}

Jobs::Job Jobs::find(const std::string& id) {
    const std::lock_guard lock{mutex_};
    return current_ && current_->id == id ? current_ : nullptr;
}

void Jobs::end(JobState& job) {
    const std::lock_guard lock{mutex_};
    job.entry.reset();
    if (current_.get() == &job) current_.reset();
}

std::string Jobs::begin(const Source& source, const std::string& account) {
    check_source(source.provider);
    Source checked = source;
    checked.path = check_file(source.path);
    Json record = new_record(source.provider, account, checked.path.filename().string());
    Origin origin{source.provider, account};
    Job job;
    {
        const auto db = profile_.workspace.lock();
        const store::Record found = load_record_strict(*db, Table::accounts, account);
        if (!found) throw Failure{"Choose a source account"};
        origin.account_provider = base::text(*found, "provider");
        if (source.provider != tavrel_source && origin.account_provider != account_provider(source.provider))
            throw Failure{"The source account belongs to a different provider"};
        job = start(*db, record);
    }
    thread_ = std::jthread{[this, job, checked = std::move(checked), origin = std::move(origin),
                            record = std::move(record)] { analyze(*job, checked, origin, record); }};
    return job->id;
}

// Stages the conversations that `read` finds and updates the record of the import.
void Jobs::stage_conversations(JobState& job, const Origin& origin, Json& record,
                               const std::function<void(const Consumer&)>& read) {
    const Json before = record;
    const auto total = [&](Progress progress) {
        progress.count += static_cast<std::uint64_t>(base::integer(before, "count"));
        progress.messages += static_cast<std::uint64_t>(base::integer(before, "messages"));
        progress.skipped += static_cast<std::uint64_t>(base::integer(before, "skipped"));
        return progress;
    };
    const auto report_progress = [&](const Progress& progress) {
        Json now = before;
        set_progress(now, total(progress));
        {
            store::ImportStep step{profile_.workspace};
            save_record(*step, Table::import_jobs, now);
            step.commit();
        }
        profile_.events("quarn:import-progress", {{"id", job.id}, {"count", now["count"]}});
    };
    Staging staging{profile_.workspace, job.id, origin, job.is_cancelled, report_progress};
    read([&](LazyRecord found) { staging.add(std::move(found)); });
    staging.finish();
    set_progress(record, total(staging.progress()));
    for (std::string& warning : staging.warnings())
        record["warnings"].push_back(std::move(warning));
}

void Jobs::analyze(JobState& job, const Source& source, const Origin& origin, Json record) {
    std::optional<std::string> error;
    try {
        stage_conversations(job, origin, record,
                            [&](const Consumer& consume) { read_source(source, job.is_cancelled, consume); });
        if (record["count"] == 0) error = "No compatible conversations found; no data was imported";
    } catch (const std::exception& failure) {
        error = failure_message(failure, profile_.workspace.file());
    }
    if (is_shutting_down_) return;
    if (error) record["error"] = *error;
    std::string status = "failed";
    try {
        const auto db = profile_.workspace.lock();
        status = job.is_cancelled ? "cancelled" : error ? "failed" : "ready";
        record["status"] = status;
        save_record(*db, Table::import_jobs, record);
    } catch (const std::exception&) {
        status = "failed";  // an import without a saved record can't be finished
    }
    if (status != "ready") {
        discard_staged(job.id);
        end(job);
    }
    profile_.events("quarn:import-progress", {{"id", job.id}, {"status", status}});
}

// Deletes the staged conversations. Those that can't be deleted now are removed at the next start.
void Jobs::discard_staged(const std::string& id) {
    try {
        delete_staged(profile_.workspace, id);
    } catch (const std::exception&) {
    }
}

void Jobs::cancel(const std::string& id) {
    const Job job = find(id);
    if (job) job->is_cancelled = true;
    {
        const auto db = profile_.workspace.lock();
        const store::Record record = load_record(*db, Table::import_jobs, id);
        // An import in progress stops by itself.
        if (!record || !base::text_equals(*record, "status", "ready")) return;
        Json cancelled = *record;
        cancelled["status"] = "cancelled";
        save_record(*db, Table::import_jobs, cancelled);
    }
    discard_staged(id);
    if (job) end(*job);
}

Json Jobs::finish(const std::string& id, const std::string& project) {
    const Job job = find(id);
    if (!job) throw Failure{"Import is not ready; analyze it again"};
    const auto ready_record = [&](store::Connection& db) {
        const store::Record record = load_record_strict(db, Table::import_jobs, id);
        if (!record) throw Failure{"Unknown import"};
        if (!base::text_equals(*record, "status", "ready")) throw Failure{not_ready};
        return Json(*record);
    };
    {
        const auto db = profile_.workspace.lock();
        ready_record(*db);
        if (!project.empty() && !has_record(*db, Table::projects, project))
            throw Failure{"Destination project does not exist"};
        store::back_up_local_state(*db);
    }
    if (job->is_finishing.exchange(true)) throw Failure{not_ready};
    std::string destination = project;
    try {
        const std::optional<std::string> copy = back_up_workspace(profile_.workspace.file());
        const auto db = profile_.workspace.lock();
        Json record = ready_record(*db);  // it may have been canceled meanwhile
        record["status"] = "committing";
        if (copy) record["backup"] = *copy;
        save_record(*db, Table::import_jobs, record);
        // The project may have been deleted while the backup was made.
        if (!has_record(*db, Table::projects, project)) destination.clear();
    } catch (...) {
        job->is_finishing = false;
        throw;
    }
    return commit(*job, destination);
}

Json Jobs::commit(JobState& job, const std::string& project) {
    try {
        Json report = commit_import(profile_.workspace, job.id, project, job.is_cancelled);
        end(job);
        return report;
    } catch (const std::exception& failure) {
        const std::string reason = failure_message(failure, profile_.workspace.file());
        record_failure(job, reason);
        end(job);
        throw Failure{reason};
    }
}

void Jobs::record_failure(const JobState& job, const std::string& error) {
    try {
        const auto db = profile_.workspace.lock();
        const store::Record record = load_record(*db, Table::import_jobs, job.id);
        if (!record) return;
        Json failed = *record;
        failed["status"] = job.is_cancelled ? "cancelled" : "failed";
        failed["error"] = error;
        save_record(*db, Table::import_jobs, failed);
    } catch (const std::exception&) {
        // Ignored: the next start marks the import as interrupted.
    }
}

// Stages the session logs of one program. An unreadable log becomes a warning and doesn't stop the others.
void Jobs::stage_session_logs(JobState& job, const std::string& provider, const std::vector<fs::path>& logs,
                              Json& record) {
    const std::string account =
        accounts::account_for_import(*profile_.workspace.lock(), account_provider(provider));
    std::vector<std::string> unreadable;
    stage_conversations(job, {provider, account}, record, [&](const Consumer& consume) {
        for (const fs::path& log : logs) {
            Json session;
            try {
                session = read_session_log(log, provider, job.is_cancelled);
            } catch (const Failure& failure) {
                if (job.is_cancelled) throw;
                if (failure.kind == no_messages) continue;  // many sessions end before the first message
                unreadable.push_back("Skipped session " + log.filename().string() + ": " + failure.what());
                continue;
            }
            consume(make_record(std::move(session)));
        }
    });
    record["skipped"] = record["skipped"].get<std::uint64_t>() + unreadable.size();
    auto& warnings = record["warnings"].get_ref<Json::array_t&>();
    // The page shows only the first warnings.
    warnings.insert(warnings.begin(), unreadable.begin(), unreadable.end());
}

Json Jobs::adopt(const LocalWork& work, const std::string& name) {
    Json record = new_record("local", "", work.name());
    Job job;
    {
        const auto db = profile_.workspace.lock();
        store::back_up_local_state(*db);
        job = start(*db, record);
    }
    try {
        for (const auto& [provider, logs] : work.logs)
            stage_session_logs(*job, provider, logs, record);
        if (record["count"] == 0) throw Failure{"No compatible conversations found; no data was imported"};
        if (const auto copy = back_up_workspace(profile_.workspace.file())) record["backup"] = *copy;
        record["status"] = "committing";
        save_record(*profile_.workspace.lock(), Table::import_jobs, record);
        const auto [project, is_new] = find_or_create_project(profile_.workspace, work, name);
        const Json report = commit(*job, project);
        return {{"projectId", project},
                {"created", is_new},
                {"skipped", record["skipped"]},
                {"newConversations", report["newConversations"]},
                {"newMessages", report["newMessages"]}};
    } catch (const std::exception& failure) {
        const std::string message = job->is_cancelled ? "Import cancelled; no history changes committed"
                                                      : failure_message(failure, profile_.workspace.file());
        discard_staged(job->id);
        record_failure(*job, message);
        end(*job);
        throw Failure{message};
    }
}

}  // namespace imports
