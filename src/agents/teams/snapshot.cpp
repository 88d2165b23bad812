#include "agents/teams/snapshot.h"

#include <algorithm>

#include "accounts/record.h"
#include "agents/teams/excerpt.h"
#include "agents/teams/member.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/one_line.h"
#include "base/text.h"
#include "folders/work_folder.h"
#include "store/records.h"

namespace teams {

namespace {

constexpr std::size_t most_objective = 8000;
constexpr std::size_t most_workers = 3;
constexpr std::size_t most_files = 20;

std::string read_objective(const Json& request) {
    const std::string_view objective = base::text(request, "objective");
    if (base::trim(objective).empty() || base::count_characters(objective) > most_objective)
        throw Failure{"Team objective needs 1–8000 characters"};
    return std::string{objective};
}

std::string read_project(store::Connection& db, const Json& request) {
    const std::string project{base::text(request, "projectId")};
    if (!project.empty() && !store::has_record(db, store::Table::projects, project))
        throw Failure{"Choose an existing project"};
    return project;
}

Json read_workers(Members& members, const Json& request, const std::string& lead_id, const Json& lead) {
    Json taken = Json::array({lead_id});
    Json workers = Json::array();
    for (const Json& id : request["workerAgentIds"]) {
        if (!id.is_string()) throw Failure{"Invalid worker"};
        if (std::ranges::find(taken, id) != taken.end())
            throw Failure{"Lead and workers must be distinct named agents"};
        workers.push_back(members.entry(id, lead));
        taken.push_back(id);
    }
    return workers;
}

Json read_file_names(const Json& request) {
    Json names = Json::array();
    for (const std::string& path : base::texts(request, "attachments"))
        names.push_back(shown_file_name(path));
    if (names.size() > most_files) throw Failure{"Attach at most 20 files in one message"};
    return names;
}

// Reduces an account to what it connects to, since its limits and diagnostics change all the time.
void reduce_account(Json& member) {
    const Json account = base::member(member, "account");
    Json& seen = member["account"] = {{"binding", accounts::connection_fingerprint(account)}};
    for (const char* const key : {"id", "alias", "method", "provider", "execution"})
        seen[key] = base::member(account, key);
}

// Returns a hash of everything that the user has to confirm.
std::string scope_digest(Json snapshot) {
    snapshot.erase("digest");
    reduce_account(snapshot["lead"]);
    for (Json& worker : snapshot["workers"])
        reduce_account(worker);
    return base::sha256_hex(base::write_json(snapshot));
}

}  // namespace

Json build_snapshot(store::Connection& db, const Json& request, const std::filesystem::path& profile) {
    const std::string objective = read_objective(request);
    const std::string project = read_project(db, request);
    const auto lead_id = base::optional_text(request, "leadAgentId");
    if (!lead_id) throw Failure{"Choose a lead agent"};
    const std::size_t count = base::array(request, "workerAgentIds").size();
    if (count == 0 || count > most_workers) throw Failure{"Choose 1–3 workers"};

    Members members{db, profile, project, objective, base::member(request, "routes")};
    Json lead = members.entry(*lead_id, nullptr);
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

std::string shown_file_name(std::string_view path) {
    constexpr const char* separators = "/\\";
    const std::size_t end = path.find_last_not_of(separators);
    path = path.substr(0, end == std::string_view::npos ? 0 : end + 1);
    const std::size_t start = path.find_last_of(separators);
    if (start != std::string_view::npos) path.remove_prefix(start + 1);
    const bool is_drive = path.size() == 2 && path[1] == ':';
    if (path.empty() || path == ".." || is_drive) return "file";
    return base::on_one_line(path);
}

}  // namespace teams
