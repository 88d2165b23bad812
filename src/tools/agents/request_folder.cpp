#include "tools/agents/request_folder.h"

#include <fcntl.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "calendar/connected_calendars.h"
#include "planning/plans.h"
#include "planning/todos.h"
#include "platform/seal.h"
#include "store/records.h"
#include "tools/agents/request_log.h"

namespace agent_tools {

namespace fs = std::filesystem;

namespace {

using store::Record;
using store::Table;

constexpr const char* cannot_prepare = "Cannot prepare the agent tools";

Json project_names(const std::vector<Record>& projects, const Json& agent) {
    Json names = Json::array();
    for (const Json& id : base::array(agent, "projects")) {
        std::string_view name;
        for (const Record& project : projects) {
            if (base::member(*project, "id") != id) continue;
            name = base::text(*project, "name");
            break;
        }
        names.push_back(name);
    }
    return names;
}

Json colleagues(store::Connection& db, const Json& task) {
    const std::vector<Record> projects = store::load_records(db, Table::projects);
    Json others = Json::array();
    for (const Record& agent : store::load_records(db, Table::agents)) {
        if (base::member(*agent, "id") == base::member(task, "agentId")) continue;
        others.push_back({{"id", base::member(*agent, "id")},
                          {"name", base::member(*agent, "name")},
                          {"role", base::member(*agent, "role")},
                          {"projects", project_names(projects, *agent)}});
    }
    return others;
}

// Seals the calendar's address: it gives access to the whole calendar, and agents can read this folder.
std::string sealed_url(const Json& calendar) {
    try {
        return base::base64(platform::seal(base::text(calendar, "url")));
    } catch (const Failure&) {
        return {};
    }
}

Json sealed_calendars(const std::vector<Record>& calendars) {
    Json sealed = Json::array();
    for (const Record& calendar : calendars)
        sealed.push_back({{"name", base::member(*calendar, "name")}, {"secret", sealed_url(*calendar)}});
    return sealed;
}

// Writes the file without syncing it to the disk, since nobody needs it after a crash.
void write(const fs::path& file, std::string_view text) {
    const base::Descriptor open{
        ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600)};
    if (!open) throw Failure{cannot_prepare};
    base::write_all(open.get(), text);
}

}  // namespace

fs::path request_folders(const fs::path& profile) {
    return profile / "agent-requests";
}

fs::path request_folder(const fs::path& profile, std::string_view task) {
    if (!base::is_plain_id(task)) throw Failure{cannot_prepare};
    return request_folders(profile) / task;
}

fs::path prepare_request_folder(store::Workspace& workspace, const fs::path& profile, const Json& task) {
    const fs::path folder = request_folder(profile, base::text(task, "id"));
    const std::string_view agent = base::text(task, "agentId");
    Json others;
    Json plans;
    Json todos;
    std::vector<Record> calendars;
    {
        const auto db = workspace.lock();
        others = colleagues(*db, task);
        plans = planning::plan_texts(planning::plans_of(*db, agent));
        todos = planning::open_todos_for(*db, agent, base::text(task, "projectId"));
        calendars = calendar::load_connected_calendars(*db);
    }
    base::or_fail(cannot_prepare, [&] {
        base::make_private_folder(folder);
        log_new_attempt(folder);
        write(folder / "agents.json", base::serialize_json(others));
        write(folder / "plans.json", base::serialize_json(plans));
        write(folder / "todos.json", base::serialize_json(todos));
        write(folder / "calendars.json", base::serialize_json(sealed_calendars(calendars)));
        // Marks a scheduled run, which can't propose further schedules.
        if (base::member(task, "scheduleId").is_string()) write(folder / "scheduled", "");
    });
    return folder;
}

}  // namespace agent_tools
