#include "promotion/tools/grants.h"

#include <algorithm>
#include <map>

#include "base/failure.h"
#include "promotion/kit/run_kit.h"
#include "promotion/media_store.h"
#include "store/agent_record.h"
#include "store/records.h"

namespace media_tools {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_chat_media = 100;

// Whether this is an earlier request to the same agent in the same chat, which the user allowed to begin.
bool is_earlier_request(Connection& db, std::string_view id, const Json& task) {
    constexpr std::string_view not_started_states[] = {"failed", "rejected", "cancelled", "waiting-approval",
                                                       "preparing-attachments"};
    const Record earlier = store::load_record(db, Table::tasks, id);
    const auto is_same = [&](const char* member) {
        return base::member(*earlier, member) == base::member(task, member);
    };
    return earlier && id != base::text(task, "id") && is_same("conversationId") && is_same("agentId") &&
           is_same("projectId") && base::flag(*earlier, "mediaPreparation") &&
           std::ranges::count(not_started_states, base::text(*earlier, "status")) == 0;
}

// Returns the media that the user gave the agent earlier in this chat, or with this request if it is a retry.
Json media_of_chat(Connection& db, const std::vector<Record>& copies, const Json& task) {
    const Json& granted = base::array(task, "mediaChatAssets");
    Json ids = Json::array();
    std::map<std::string, bool, std::less<>> runs;
    for (const Record& copy : copies) {
        const std::string run{base::text(*copy, "runId")};
        if (!base::flag(*copy, "chatMedia") || run.empty() ||
            base::member(*copy, "projectId") != task["projectId"])
            continue;
        const auto [known, is_new] = runs.try_emplace(run, false);
        if (is_new) known->second = is_earlier_request(db, run, task);
        const bool is_known = known->second || std::ranges::count(granted, (*copy)["id"]) > 0;
        if (is_known && ids.size() < max_chat_media) ids.push_back((*copy)["id"]);
    }
    return ids;
}

// Adds the media that the team was given, and those that its members have made.
void add_team_media(Connection& db, const std::vector<Record>& copies, const Json& task, Json& ids) {
    const Record team = store::load_record(db, Table::settings, base::text(task, "teamRunId"));
    if (!team) return;
    const auto add = [&](const Json& id) {
        if (std::ranges::count(ids, id) == 0) ids.push_back(id);
    };
    for (const Json& id : base::array(*team, "mediaChatAssets"))
        add(id);
    const Json& members = base::array(*team, "taskIds");
    for (const Record& copy : copies) {
        if (std::ranges::count(members, base::member(*copy, "runId")) > 0 &&
            base::member(*copy, "projectId") == task["projectId"])
            add((*copy)["id"]);
    }
}

// Returns the run's own project, then the others that its agent works for. A lead who only reviews a team's
// work doesn't get those.
std::vector<std::string> projects_of(Connection& db, std::string_view run_project, const Json& agent) {
    std::vector<std::string> projects{std::string{run_project}};
    if (!store::does_promotion(db, agent)) return projects;
    for (const std::string& project : base::texts(agent, "projects"))
        if (std::ranges::count(projects, project) == 0 && store::has_record(db, Table::projects, project))
            projects.push_back(project);
    return projects;
}

Json project_names(Connection& db, const std::vector<std::string>& projects) {
    Json named = Json::array();
    for (const std::string& id : projects) {
        const Record project = store::load_record(db, Table::projects, id);
        named.push_back({{"id", id}, {"name", project ? base::text(*project, "name", id) : id}});
    }
    return named;
}

bool is_cloud_folder(const Json& connection) {
    const std::string_view service = base::text(connection, "service");
    return base::text_equals(connection, "status", "authorized") &&
           !base::text(connection, "rootId").empty() &&
           (service == "drive" || service == "onedrive" || service == "dropbox");
}

// Returns the folders as they are now. If one changes later, the run loses access to it.
Json cloud_folders(Connection& db) {
    Json folders = Json::array();
    for (const Record& connection :
         store::find_records(db, Table::settings, {.id_prefix = "promotion-account:"})) {
        if (!is_cloud_folder(*connection)) continue;
        Json& folder = folders.emplace_back(Json::object());
        for (const char* const member :
             {"id", "revision", "service", "name", "rootId", "driveId", "projectId"})
            folder[member] = base::member(*connection, member);
    }
    return folders;
}

// Gives the run the contents of all libraries that agents may use.
void grant_libraries(Connection& db, const std::vector<Record>& copies, Json& task) {
    const Json folders = cloud_folders(db);
    Json granted = Json::array();
    Json sources = Json::array();
    for (const Json& project : task["mediaProjects"]) {
        if (!promotion::project_media_access_enabled(db, project.get<std::string>())) continue;
        for (const Record& copy : copies)
            if (base::member(*copy, "projectId") == project) granted.push_back((*copy)["id"]);
        for (const Json& folder : folders)
            if (folder["projectId"] == project) sources.push_back(folder);
    }
    if (granted.empty() && sources.empty() &&
        !promotion::project_media_access_enabled(db, base::text(task, "projectId")))
        return;
    task.update({{"mediaPreparation", true},
                 {"mediaLibraryGranted", true},
                 {"mediaAssets", std::move(granted)},
                 {"mediaSources", std::move(sources)}});
}

bool needs_media(const runs::Preparation& preparation) {
    return !preparation.project().empty() && !preparation.request.without_tools &&
           marketing::does_marketing(preparation);
}

}  // namespace

void grant_media(runs::Preparation& preparation) {
    if (!needs_media(preparation)) return;
    Connection& db = preparation.db;
    Json& task = preparation.task;
    const std::vector<std::string> projects = projects_of(db, preparation.project(), *preparation.agent);
    task.update({{"mediaAgent", true},
                 {"mediaProjects", projects},
                 {"mediaProjectNames", project_names(db, projects)}});

    const std::vector<Record> copies = store::find_records(
        db, store::Table::attachments, {.id_prefix = "media-", .kind = promotion::library_copy_kind});
    Json from_chat = media_of_chat(db, copies, task);
    add_team_media(db, copies, task, from_chat);
    if (!from_chat.empty()) task.update({{"mediaChatAssets", from_chat}, {"mediaPreparation", true}});
    grant_libraries(db, copies, task);
}

}  // namespace media_tools
