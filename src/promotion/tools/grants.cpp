#include "promotion/tools/grants.h"

#include <algorithm>
#include <map>

#include "base/failure.h"
#include "promotion/media_store.h"
#include "store/agent_record.h"
#include "store/records.h"

namespace media_tools {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t most_from_chat = 100;

void add_id(Json& list, const Json& id) {
    if (std::ranges::count(list, id) == 0) list.push_back(id);
}

// Whether that is an earlier request of the same chat to the same agent, and the person let it begin.
bool went_before(Connection& db, std::string_view id, const Json& task) {
    constexpr std::string_view not_begun[] = {"failed", "rejected", "cancelled", "waiting-approval",
                                              "preparing-attachments"};
    const Record earlier = store::load_record(db, Table::tasks, id);
    const auto is_same = [&](const char* member) {
        return base::member(*earlier, member) == base::member(task, member);
    };
    return earlier && id != base::text(task, "id") && is_same("conversationId") && is_same("agentId") &&
           is_same("projectId") && base::flag(*earlier, "mediaPreparation") &&
           std::ranges::count(not_begun, base::text(*earlier, "status")) == 0;
}

// What the person has given the agent in this chat before.
Json media_of_chat(Connection& db, const std::vector<Record>& copies, const Json& task) {
    Json ids = Json::array();
    std::map<std::string, bool, std::less<>> runs;
    for (const Record& copy : copies) {
        const std::string run{base::text(*copy, "runId")};
        if (!base::flag(*copy, "chatMedia") || run.empty()) continue;
        const auto [known, is_new] = runs.try_emplace(run, false);
        if (is_new) known->second = went_before(db, run, task);
        if (known->second && ids.size() < most_from_chat) ids.push_back((*copy)["id"]);
    }
    return ids;
}

// What a team was given, and what its members have made.
void add_media_of_team(Connection& db, const std::vector<Record>& copies, const Json& task, Json& ids) {
    const Record team = store::load_record(db, Table::settings, base::text(task, "teamRunId"));
    if (!team) return;
    for (const Json& id : base::array(*team, "mediaChatAssets"))
        add_id(ids, id);
    const Json& members = base::array(*team, "taskIds");
    for (const Record& copy : copies)
        if (std::ranges::count(members, base::member(*copy, "runId")) > 0) add_id(ids, (*copy)["id"]);
}

// The run's own, then the others that its agent works for.
std::vector<std::string> projects_of(Connection& db, std::string_view own, const Json& agent) {
    std::vector<std::string> projects{std::string{own}};
    for (const std::string& project : base::texts(agent, "projects"))
        if (std::ranges::count(projects, project) == 0 && store::has_record(db, Table::projects, project))
            projects.push_back(project);
    return projects;
}

Json with_names(Connection& db, const std::vector<std::string>& projects) {
    Json named = Json::array();
    for (const std::string& id : projects) {
        const Record project = store::load_if_readable(db, Table::projects, id);
        named.push_back({{"id", id}, {"name", project ? base::text(*project, "name", id) : id}});
    }
    return named;
}

bool is_cloud_folder(const Json& connection) {
    const std::string_view service = base::text(connection, "service");
    return base::is_text(connection, "status", "authorized") && !base::text(connection, "rootId").empty() &&
           (service == "drive" || service == "onedrive" || service == "dropbox");
}

// As they are now: one that changes later has to be granted anew.
Json cloud_folders(const std::vector<Record>& connections, std::string_view project) {
    Json folders = Json::array();
    for (const Record& connection : connections) {
        if (!base::is_text(*connection, "projectId", project) || !is_cloud_folder(*connection)) continue;
        Json& folder = folders.emplace_back(Json::object());
        for (const char* const member : {"id", "revision", "service", "name", "rootId", "driveId"})
            folder[member] = base::member(*connection, member);
    }
    return folders;
}

}  // namespace

void add_media(runs::Preparation& preparation) {
    Connection& db = preparation.db;
    Json& task = preparation.task;
    const std::string_view own = preparation.project();
    const bool is_in_team = base::member(task, "teamRunId").is_string();
    if (own.empty() || preparation.request.without_tools) return;
    if (is_in_team ? !base::flag(task, "mediaAgent") : !store::does_promotion(db, *preparation.agent)) return;

    std::vector<Record> copies = promotion::media_records(db);
    std::erase_if(copies, [](const Record& record) { return !promotion::is_copy(record); });
    const auto copies_of = [&](std::string_view project) {
        std::vector<Record> found;
        std::ranges::copy_if(copies, std::back_inserter(found),
                             [&](const Record& copy) { return base::is_text(*copy, "projectId", project); });
        return found;
    };

    task["mediaAgent"] = true;
    Json from_chat = media_of_chat(db, copies_of(own), task);
    if (is_in_team) add_media_of_team(db, copies_of(own), task, from_chat);
    if (!from_chat.empty()) task.update({{"mediaChatAssets", from_chat}, {"mediaPreparation", true}});

    const std::vector<std::string> projects = projects_of(db, own, *preparation.agent);
    task["mediaProjects"] = projects;
    task["mediaProjectNames"] = with_names(db, projects);

    const std::vector<Record> connections =
        store::find_records(db, Table::settings, {.id_prefix = "promotion-account:"});
    Json assets = Json::array();
    Json folders = Json::array();
    for (const std::string& project : projects) {
        if (!promotion::project_media_access_enabled(db, project)) continue;
        for (const Record& copy : copies_of(project))
            assets.push_back((*copy)["id"]);
        for (Json& folder : cloud_folders(connections, project))
            folders.push_back(std::move(folder));
    }
    if (!promotion::project_media_access_enabled(db, own) && assets.empty() && folders.empty()) return;
    task.update({{"mediaPreparation", true},
                 {"mediaLibraryGranted", true},
                 {"mediaAssets", std::move(assets)},
                 {"mediaSources", std::move(folders)}});
}

}  // namespace media_tools
