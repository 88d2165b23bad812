#include "agents/teams/snapshot.h"

#include <algorithm>

#include "accounts/record.h"
#include "agents/teams/excerpt.h"
#include "agents/teams/member.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "folders/work_folder.h"
#include "store/records.h"

namespace teams {

namespace {

constexpr std::size_t max_objective_length = 8000;
constexpr std::size_t max_workers = 3;
constexpr std::size_t max_files = 20;

std::string read_objective(const Json& request) {
    const std::string_view objective = base::text(request, "objective");
    if (base::trim(objective).empty() || base::count_characters(objective) > max_objective_length)
        throw Failure{"Team objective needs 1–8000 characters"};
    return std::string{objective};
}

std::string read_project(store::Connection& db, const Json& request) {
    const std::string project{base::text(request, "projectId")};
    if (!project.empty() && !store::has_record(db, store::Table::projects, project))
        throw Failure{"Choose an existing project"};
    return project;
}

Json read_workers(MemberSnapshots& members, const Json& request, const std::string& lead_id,
                  const Json& lead) {
    Json used_ids = Json::array({lead_id});
    Json workers = Json::array();
    for (const Json& id : request["workerAgentIds"]) {
        if (!id.is_string()) throw Failure{"Invalid worker"};
        if (std::ranges::find(used_ids, id) != used_ids.end())
            throw Failure{"Lead and workers must be distinct named agents"};
        workers.push_back(members.create(id, lead));
        used_ids.push_back(id);
    }
    return workers;
}

Json read_file_names(const Json& request) {
    Json names = Json::array();
    for (const std::string& path : base::texts(request, "attachments"))
        names.push_back(display_file_name(path));
    if (names.size() > max_files) throw Failure{"Attach at most 20 files in one message"};
    return names;
}

// Reduces an account to what it connects to, since its limits and diagnostics change all the time.
void reduce_account(Json& member) {
    const Json account = base::member(member, "account");
    Json& reduced = member["account"] = {{"binding", accounts::connection_fingerprint(account)}};
    for (const char* const key : {"id", "alias", "method", "provider", "execution"})
        reduced[key] = base::member(account, key);
}

// Returns a hash of everything that the user has to confirm.
std::string scope_digest(Json snapshot) {
    snapshot.erase("digest");
    reduce_account(snapshot["lead"]);
    for (Json& worker : snapshot["workers"])
        reduce_account(worker);
    return base::sha256_hex(base::serialize_json(snapshot));
}

}  // namespace

Json build_snapshot(store::Connection& db, const Json& request, const std::filesystem::path& profile) {
    const std::string objective = read_objective(request);
    const std::string project = read_project(db, request);
    const auto lead_id = base::optional_text(request, "leadAgentId");
    if (!lead_id) throw Failure{"Choose a lead agent"};
    const std::size_t count = base::array(request, "workerAgentIds").size();
    if (count == 0 || count > max_workers) throw Failure{"Choose 1–3 workers"};

    MemberSnapshots members{db, profile, project, objective, base::member(request, "routes")};
    Json lead = members.create(*lead_id, nullptr);
    Json workers = read_workers(members, request, *lead_id, lead);
    const bool is_work = may_change_files(lead) || std::ranges::any_of(workers, may_change_files);
    Json snapshot = {
        {"objective", objective},
        {"projectId", project},
        {"lead", std::move(lead)},
        {"workers", std::move(workers)},
        {"maxRuns", 2 * count + 3},
        {"permission", is_work ? "work" : "text-only"},
        {"maxWorkerOutputChars", 8000},
        {"maxWorkerOutputBytes", 32'000},
        {"automaticFileChanges", is_work},
        {"automaticRetries", false},
        {"attachments", read_file_names(request)},
        {"chat", excerpt_chat(db, base::text(request, "conversationId"))},
        {"contextPolicy",
         "The objective, the selected project/shared notes and reviewed skills, the attached files and this "
         "team's outputs. Only the lead also sees the last messages of this chat."}};
    if (is_work) snapshot["workFolder"] = folders::work_folder(db, project, profile).string();
    // Read last, because work_folder() may have just created the folder.
    const Json folder = folders::folder_setting(db, project);
    snapshot["lead"]["workingFolder"] = folder;
    for (Json& worker : snapshot["workers"])
        worker["workingFolder"] = folder;
    snapshot["digest"] = scope_digest(snapshot);
    return snapshot;
}

std::string display_file_name(std::string_view path) {
    constexpr const char* separators = "/\\";
    const std::size_t end = path.find_last_not_of(separators);
    path = path.substr(0, end == std::string_view::npos ? 0 : end + 1);
    const std::size_t start = path.find_last_of(separators);
    if (start != std::string_view::npos) path.remove_prefix(start + 1);
    const bool is_drive = path.size() == 2 && path[1] == ':';
    if (path.empty() || path == ".." || is_drive) return "file";
    return base::to_single_line(path);
}

}  // namespace teams
