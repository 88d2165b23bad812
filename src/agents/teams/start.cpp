#include "agents/teams/start.h"

#include <algorithm>

#include "agents/teams/advance.h"
#include "agents/teams/member_task.h"
#include "agents/teams/record.h"
#include "agents/teams/snapshot.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/attachments.h"
#include "runs/new_status.h"
#include "runs/title.h"
#include "store/chats/messages.h"
#include "store/records.h"

namespace teams {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::vector<std::string> agents_in(const Json& snapshot) {
    std::vector<std::string> ids;
    const auto add = [&](const Json& member) {
        if (agent_id(member).is_string()) ids.push_back(agent_id(member));
    };
    add(base::member(snapshot, "lead"));
    for (const Json& worker : base::array(snapshot, "workers"))
        add(worker);
    return ids;
}

// Fails if another team has one of the agents, or works in this project and would change the same files.
void check_agents_are_free(Connection& db, const Json& snapshot) {
    const std::vector<std::string> agents = agents_in(snapshot);
    for (const Record& run :
         store::find_records(db, Table::settings, {.kind = team_run_kind, .statuses = {"running"}})) {
        const Json& other = base::member(*run, "snapshot");
        if (base::text(other, "projectId") == base::text(snapshot, "projectId")) {
            throw Failure{
                "Tým v tomto projektu ještě pracuje. Počkej na výsledek, nebo ho zastav v pruhu běžících "
                "úloh."};
        }
        const auto is_needed = [&](const std::string& id) { return std::ranges::count(agents, id) > 0; };
        if (std::ranges::any_of(agents_in(other), is_needed)) {
            throw Failure{
                "Někdo z tohoto týmu ještě pracuje v jiném týmu. Počkej na jeho výsledek, nebo ten tým "
                "zastav."};
        }
    }
}

// Returns the current snapshot. Fails if it differs from the one that the user has confirmed.
Json confirmed_snapshot(Connection& db, const Json& request, const std::filesystem::path& profile) {
    Json snapshot = build_snapshot(db, request, profile);
    if (snapshot["digest"] != base::member(request, "digest"))
        throw Failure{"Team scope changed; preview it again before confirming"};
    check_agents_are_free(db, snapshot);
    return snapshot;
}

struct StoredFiles {
    Json entries = Json::array();
    Json media = Json::array();  // ids of the copies in the project's media library
};

bool has_marketing(const Json& member) {
    return std::ranges::count(base::array(member, "can"), Json("marketing")) > 0;
}

// Copies the attached files before the workspace is locked for the start, because that takes time. Validates
// the request first, so that nothing is copied for one that would be refused.
StoredFiles store_files(store::Profile& profile, const std::string& id, const Json& request) {
    const std::vector<std::string> names = base::texts(request, "attachments");
    const std::string chat{base::text(request, "conversationId")};
    if (names.empty() || chat.empty()) return {};
    const Json snapshot = confirmed_snapshot(*profile.workspace.lock(), request, profile.folder);
    const runs::Paths paths{names.begin(), names.end()};
    StoredFiles files{.entries =
                          runs::store_files(profile.folder, base::replace_all(id, ":", "-"), chat, paths)};
    const std::string project{base::text(snapshot, "projectId")};
    if (!project.empty() && (has_marketing(base::member(snapshot, "lead")) ||
                             std::ranges::any_of(base::array(snapshot, "workers"), has_marketing)))
        files.media = runs::add_to_library(profile, project, id, paths);
    return files;
}

void post_objective(Connection& db, const Json& run) {
    const std::string_view chat = base::text(run, "originConversation");
    const std::string_view objective = base::text(run["snapshot"], "objective");
    if (chat.empty()) return;
    try {
        store::append_message(db, chat, "user", objective,
                              {{"teamRunId", run["id"]}, {"attachments", base::member(run, "attachments")}});
        runs::title_conversation(db, chat, objective);
    } catch (const Failure&) {
        // The team works without this message.
    }
}

Json new_run(const std::string& id, const Json& request, Json snapshot, StoredFiles files) {
    Json run = {{"id", id},
                {"kind", team_run_kind},
                {"status", "running"},
                {"createdAt", base::now_seconds()},
                {"snapshot", std::move(snapshot)},
                {"taskIds", Json::array()},
                {"workerOutputs", Json::array()}};
    if (const std::string_view chat = base::text(request, "conversationId"); !chat.empty()) {
        run["originConversation"] = chat;
        run["attachments"] = std::move(files.entries);
        run["mediaChatAssets"] = std::move(files.media);
    }
    return run;
}

void notify_page(store::Profile& profile, const Json& run) {
    profile.events("quarn:task-progress", {{"id", base::member(run, "id")}, {"status", "team-updated"}});
}

Record find_run(Connection& db, const Json& request) {
    const auto id = base::optional_text(request, "id");
    if (!id) throw Failure{"Choose a team run"};
    Record run = store::load_record_strict(db, Table::settings, *id);
    if (!run || !base::text_equals(*run, "kind", team_run_kind)) throw Failure{"Team run not found"};
    if (!base::text_equals(*run, "status", "running")) throw Failure{"Team is no longer running"};
    return run;
}

void cancel_waiting(Connection& db, const std::string& id) {
    const Record task = store::load_record(db, Table::tasks, id);
    if (!task || !base::text_equals(*task, "status", "queued")) return;
    Json cancelled = *task;
    cancelled["status"] = "cancelled";
    runs::save_new_status(db, cancelled);
}

}  // namespace

Json preview(store::Profile& profile, const Json& request) {
    Json snapshot = build_snapshot(*profile.workspace.lock(), request, profile.folder);
    notify_page(profile, snapshot);
    return snapshot;
}

Json start(store::Profile& profile, runs::Queue& queue, const Json& request) {
    if (!base::flag(request, "confirmed"))
        throw Failure{"Confirm the bounded team scope and cross-account context sharing first"};
    const std::string id = std::string{team_run_kind} + ":" + base::new_uuid();
    StoredFiles files = store_files(profile, id, request);
    const std::string plugins = list_plugins();
    Json run;
    {
        const auto db = profile.workspace.lock();
        Json snapshot = confirmed_snapshot(*db, request, profile.folder);
        run = new_run(id, request, std::move(snapshot), std::move(files));
        std::optional<store::Savepoint> savepoint;
        base::or_fail("Cannot start team transaction", [&] { savepoint.emplace(*db, "team_start"); });
        queue_member_task(*db, profile.folder, run, first_task(run["snapshot"], plugins));
        post_objective(*db, run);
        base::or_fail("Cannot commit team approval", [&] { savepoint->release(); });
    }
    queue.start_next();
    notify_page(profile, run);
    return run;
}

Json cancel(store::Profile& profile, runs::Queue& queue, const Json& request) {
    Json run;
    {
        const auto db = profile.workspace.lock();
        run = *find_run(*db, request);
        run["status"] = "cancelled";
        run["finishedAt"] = base::now_seconds();
        const std::vector<std::string> tasks = base::texts(run, "taskIds");
        store::Savepoint savepoint{*db, "team_cancel"};
        store::save_record(*db, Table::settings, run);
        for (const std::string& task : tasks)
            cancel_waiting(*db, task);
        savepoint.release();
        for (const std::string& task : tasks)
            profile.active.stop(runs::run_key(task), "team");
    }
    queue.start_next();  // other runs may have waited for this one
    notify_page(profile, run);
    return run;
}

}  // namespace teams
