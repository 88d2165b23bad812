#include "phone/views/home.h"

#include <map>
#include <mutex>
#include <unordered_map>

#include "accounts/methods.h"
#include "base/guarded.h"
#include "base/time.h"
#include "phone/personas.h"
#include "phone/views/day.h"
#include "phone/views/incremental_response.h"
#include "phone/views/work.h"
#include "promotion/publishing/posts.h"
#include "runs/routing.h"
#include "store/records.h"
#include "tavrel_version.h"
#include "tools/approvals.h"

namespace phone {

namespace {

using store::Connection;
using store::Table;

constexpr std::int64_t day = 86'400;
constexpr std::size_t max_avatars = 60;

using Agents = store::CachedList<ShownAgent>;
using Projects = store::CachedList<ShownProject>;
using Names = std::map<std::string, Json, std::less<>>;  // by id

Names names_of(const Projects& projects) {
    Names names;
    for (const auto& project : projects)
        names.emplace(project->id, base::member(project->card, "name"));
    return names;
}

Names accents_of(const Json& personas) {
    Names accents;
    for (const Json& persona : personas)
        accents.emplace(base::text(persona, "id"), base::member(persona, "accent"));
    return accents;
}

Json find(const Names& names, std::string_view id, Json fallback) {
    const auto found = names.find(id);
    return found == names.end() ? std::move(fallback) : found->second;
}

Json agent_cards(const Agents& agents, const WorkOverview& work, const Names& projects, const Names& accounts,
                 const Names& accents) {
    Json cards = Json::array();
    for (const auto& agent : agents) {
        Json card = agent->card;
        const std::string first = agent->projects.empty() ? "" : agent->projects.front();
        card.update({{"accent", find(accents, agent->persona, "#7aa2e8")},
                     {"status", work.status_of(*agent)},
                     {"project", first},
                     {"projectName", find(projects, first, "")},
                     {"account", find(accounts, agent->account, "Automaticky")}});
        Json& named = card["projects"] = Json::array();
        for (const std::string& id : agent->projects)
            if (const auto project = projects.find(id); project != projects.end())
                named.push_back({{"id", id}, {"name", project->second}});
        cards.push_back(std::move(card));
    }
    return cards;
}

Json project_cards(const Projects& projects, const WorkOverview& work,
                   const store::CachedList<ShownNote>& notes) {
    std::unordered_map<std::string_view, Json> by_project;
    for (const auto& note : notes) {
        Json& list = by_project.try_emplace(note->project, Json::array()).first->second;
        list.push_back(note->text);
    }
    Json cards = Json::array();
    for (const auto& project : projects) {
        Json card = project->card;
        card.update(work.project_activity(*project));
        const auto found = by_project.find(project->id);
        card["notes"] = found == by_project.end() ? Json::array() : std::move(found->second);
        cards.push_back(std::move(card));
    }
    return cards;
}

// Returns the accounts that can work for a new agent, which has no fixed account and asks before it acts. Not
// every account supports that.
Json list_ask_mode_accounts(Connection& db) {
    Json accounts = Json::array();
    for (const std::string& id : runs::accounts_for_ask_mode(db)) {
        const store::Record account = store::load_record(db, Table::accounts, id);
        accounts.push_back(
            {{"alias", base::member(*account, "alias")}, {"decides", accounts::method_of(*account).decides}});
    }
    return accounts;
}

Json build_state(Computer& computer, RunCache& run_cache) {
    store::Workspace& workspace = computer.profile.workspace;
    const auto agents = shown_agents(workspace);
    const auto projects = shown_projects(workspace);
    const WorkOverview work{workspace, run_cache, *agents};
    const Json& personas = persona_list(computer.front_end);
    Json state{
        {"approvals", work.approvals()},
        {"running", work.running()},
        {"chats", work.chats()},
        {"activity", work.activity()},
        {"results", work.results(std::max<std::int64_t>(base::now_seconds() - day, 0))},
        {"projects", project_cards(*projects, work, *shown_notes(workspace))},
        {"avatars", avatar_choices(personas, max_avatars)},
        {"connection", {{"computer", computer_name()}, {"online", true}, {"version", platform::version}}}};
    Names accounts;
    Json drafts;
    {
        const auto db = workspace.lock();
        drafts = publishing::posts_to_approve(*db);
        state["promotion"] = planned_posts(*db);
        state["limits"] = account_limits(*db);
        state["todos"] = todo_list(*db, *agents, *projects);
        state["today"] = todays_schedules(*db);
        state["me"] = {{"name", user_name(*db)}};
        for (const store::Record& account : store::load_records(*db, Table::accounts))
            accounts.emplace(base::text(*account, "id"), base::member(*account, "alias"));
        state["accountsForAsking"] = list_ask_mode_accounts(*db);
    }
    state["posts"] = draft_posts(drafts);
    state["agents"] = agent_cards(*agents, work, names_of(*projects), accounts, accents_of(personas));
    run_cache.evict_unused();
    return state;
}

// Adds how many permissions each run waits for, which the user gives at the computer. No record has this.
Json with_open_approvals(const Computer& computer, Json running) {
    for (Json& run : running)
        run["asks"] = base::text_equals(run, "status", "running")
                          ? tools::waiting_requests(computer.profile.folder, base::text(run, "id")).size()
                          : 0;
    return running;
}

// Cached response. Valid until a record is written or the minute ends, as it depends on date and time.
struct CachedHome {
    std::mutex mutex;
    std::vector<std::uint64_t> state GUARDED_BY(mutex);
    RunCache runs GUARDED_BY(mutex);
    Json shown GUARDED_BY(mutex);
    IncrementalResponse home GUARDED_BY(mutex);
};

std::vector<std::uint64_t> state_of(Connection& db) {
    std::vector<std::uint64_t> state{static_cast<std::uint64_t>(base::now_seconds() / 60)};
    for (const Table table : {Table::accounts, Table::agents, Table::attachments, Table::memory,
                              Table::projects, Table::settings, Table::tasks})
        state.push_back(db.version(store::name_of(table)));
    return state;
}

std::shared_ptr<CachedHome> cached_home(Connection& db) {
    auto& cached_home = db.cached<std::shared_ptr<CachedHome>>();
    if (!cached_home) cached_home = std::make_shared<CachedHome>();
    return cached_home;
}

}  // namespace

net::ServerResponse home(Computer& computer, const Request& request) {
    store::Workspace& workspace = computer.profile.workspace;
    const std::shared_ptr<CachedHome> cached = cached_home(*workspace.lock());
    const std::lock_guard lock{cached->mutex};
    std::vector<std::uint64_t> state = state_of(*workspace.lock());
    const bool is_new = state != cached->state;
    if (is_new) {
        cached->shown = build_state(computer, cached->runs);
        cached->state = std::move(state);
    }
    Json& shown = cached->shown["running"];
    Json running = with_open_approvals(computer, shown);
    if (is_new || running != shown) {
        shown = std::move(running);
        cached->home.update(cached->shown);
    }
    return json_response(cached->home.changes_since(request.parameter("have")));
}

}  // namespace phone
