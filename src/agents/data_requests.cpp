// Handlers for the requests that only change stored data: notes, tasks, plans and proposals.
#include <algorithm>
#include <fmt/format.h>
#include <map>

#include "agents/requests.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "planning/plans.h"
#include "planning/todos.h"
#include "store/chats/organization.h"
#include "store/private_answers.h"
#include "store/records.h"
#include "store/task_members.h"

namespace agents {

namespace {

using store::Connection;
using store::Record;
using store::Table;

// Returns the oldest entry, which a new one replaces if the list is full. Of equally old ones, the first.
template <class Entries, class TimeOf>
auto oldest(Entries& entries, const TimeOf& time_of) {
    return std::ranges::min_element(entries, {}, time_of);
}

std::int64_t time_of(const Json& record) {
    return std::max<std::int64_t>(base::integer(record, "at"), 0);
}

std::string shorten(const Json& request, const char* member, std::size_t limit) {
    return std::string{base::first_characters(base::text(request, member), limit)};
}

// Agents' notes on one project. Changes are made in memory, because a run may save a thousand notes.
class Notes {
  public:
    // `common`: members that all new notes have.
    Notes(Connection& db, std::string_view project, Json common) : db_(db), common_(std::move(common)) {
        for (const Record& entry : store::find_records(
                 db, Table::memory, {.project = project, .without_project = project.empty()})) {
            if (base::text_equals(*entry, "source", "agent") &&
                base::text_equals(*entry, "projectId", project))
                notes_.push_back({std::string{base::text(*entry, "id")},
                                  std::string{base::text(*entry, "text")}, time_of(*entry),
                                  store::is_private(*entry)});
        }
    }
    void add(std::string text) {
        constexpr std::ptrdiff_t limit = 25;  // notes that agents read, and as many private ones
        const bool is_private = store::is_private(common_);
        if (std::ranges::any_of(notes_, [&](const Note& existing) {
                return existing.text == text && (is_private || !existing.is_private);
            }))
            return;
        if (std::ranges::count(notes_, is_private, &Note::is_private) >= limit) {
            const auto replaced = oldest(notes_, [&](const Note& note) {
                return std::pair{note.is_private != is_private, note.at};
            });
            if (!replaced->id.empty()) removed_.push_back(replaced->id);
            notes_.erase(replaced);
        }
        notes_.push_back({{}, std::move(text), base::now_seconds(), is_private});
    }
    // Writes the changes to the workspace. Returns whether there is a new note.
    bool save() {
        for (const std::string& id : removed_)
            store::delete_record(db_, Table::memory, id);
        bool is_any_new = false;
        for (const Note& note : notes_) {
            if (!note.id.empty()) continue;
            is_any_new = true;
            Json entry = common_;
            entry.update({{"id", base::new_uuid()}, {"text", note.text}, {"at", note.at}});
            store::save_record(db_, Table::memory, entry);
        }
        return is_any_new;
    }

  private:
    struct Note {
        std::string id;  // empty for a new note
        std::string text;
        std::int64_t at;
        bool is_private;  // agents can't read it until the user has saved it
    };
    Connection& db_;
    Json common_;
    std::vector<Note> notes_;
    std::vector<std::string> removed_;
};

std::string owner_of(const EndedRun& run, std::string_view given) {
    if (given == "user") return "user";
    return given == "anyone" ? "" : std::string{run.agent()};
}

// Fails unless the agent may see the task.
void check_todo(EndedRun& run, std::string_view id) {
    const Json todos = planning::load_todos(run.db);
    const auto todo =
        std::ranges::find_if(todos, [&](const Json& item) { return base::text_equals(item, "id", id); });
    if (todo == todos.end()) throw Failure{"No such task"};
    if (!planning::is_todo_for(*todo, run.agent(),
                               planning::projects_of(run.db, run.agent(), base::text(run.task, "projectId"))))
        throw Failure{"This task belongs to someone else"};
}

Json update_todo(EndedRun& run, const Json& request) {
    Json changes = Json::object();
    for (const char* const member : {"title", "note", "due", "status", "result"}) {
        if (base::member(request, member).is_string()) changes[member] = request[member];
    }
    if (const auto owner = base::optional_text(request, "owner")) changes["owner"] = owner_of(run, *owner);
    const std::string_view id = base::text(request, "id");
    if (!id.empty()) {
        check_todo(run, id);
        changes["id"] = id;
        if (base::text_equals(changes, "status", "doing") && !changes.contains("owner"))
            changes["owner"] = run.agent();  // the agent takes the task
    } else {
        if (!changes.contains("owner")) changes["owner"] = run.agent();
        changes["projectId"] = base::text(
            *store::load_organization(run.db, base::text(run.task, "conversationId")), "projectId");
    }
    return planning::save_todo(run.db, changes, run.agent());
}

std::vector<const Json*> last_request_per_plan(const std::vector<Json>& requests) {
    std::map<std::string, const Json*> last;
    const auto name_of = [](const Json& request) {
        return base::lower(base::trim(base::text(request, "title")));
    };
    for (const Json& request : requests)
        last[name_of(request)] = &request;
    std::vector<const Json*> result;
    for (const Json& request : requests) {
        if (last[name_of(request)] == &request) result.push_back(&request);
    }
    return result;
}

Json new_proposal(const EndedRun& run, const char* prefix) {
    return {{"id", prefix + base::new_uuid()},
            {"agentId", base::member(run.task, "agentId")},
            {"agentName", run.name},
            {"runId", base::member(run.task, "id")},
            {"conversationId", base::member(run.task, "conversationId")},
            {"at", base::now_seconds()}};
}

void propose_skill(EndedRun& run, const Json& request) {
    Json proposal = new_proposal(run, "skill-proposal:");
    const std::string name = shorten(request, "name", 80);
    proposal.update({{"name", name},
                     {"description", shorten(request, "description", 300)},
                     {"instructions", shorten(request, "instructions", 6000)},
                     {"status", "pending"}});
    store::save_record(run.db, Table::settings, proposal);
    run.notifications.emplace_back(base::localize_text(run.language, "proposes-skill", {run.name}), name);
}

// Saves the proposal, unless there already is an equal one, and returns its id. Returns an empty id if the
// request is invalid.
std::string propose_card_update(EndedRun& run, const Json& request) {
    constexpr std::size_t limit = 30;
    constexpr std::string_view sections[] = {"now", "decisions", "about", "brand"};
    const std::string_view section = base::text(request, "section");
    const std::string clean =
        base::without_credentials(base::trim(base::text(request, "text")), run.language);
    const std::string_view text = base::first_characters(clean, 1500);
    if (std::ranges::count(sections, section) == 0 || text.empty()) return {};

    std::vector<Record> existing = store::find_records(run.db, Table::settings,
                                                       {.kind = "project-card-proposal",
                                                        .project = run.project(),
                                                        .without_project = run.project().empty()});
    for (const Record& proposal : existing) {
        if (base::text_equals(*proposal, "section", section) && base::text_equals(*proposal, "text", text))
            return std::string{base::text(*proposal, "id")};
    }
    if (existing.size() >= limit) {
        const auto replaced = oldest(existing, [](const Record& record) { return time_of(*record); });
        store::delete_record(run.db, Table::settings, base::text(**replaced, "id"));
    }
    Json proposal = new_proposal(run, "project-card-proposal:");
    proposal.update({{"kind", "project-card-proposal"},
                     {"projectId", run.project()},
                     {"section", section},
                     {"text", text},
                     {"replace", base::flag(request, "replace")}});
    store::save_record(run.db, Table::settings, proposal);
    return std::string{base::text(proposal, "id")};
}

}  // namespace

void report_user_needed(EndedRun& run, const std::vector<Json>& requests) {
    const Json& need = base::member(requests.back(), "message");
    run.changes["needsUser"] = need;
    if (need.is_string())
        run.notifications.emplace_back(base::localize_text(run.language, "needs-you", {run.name}),
                                       need.get<std::string>());
}

void save_notes(EndedRun& run, const std::vector<Json>& requests) {
    constexpr std::size_t max_listed_bytes = 1 << 20;  // a record can hold at most 16 times as much
    const std::string_view project = run.project();
    Json common{{"scope", project.empty() ? "shared" : "project"},
                {"projectId", project},
                {"source", "agent"},
                {"generated", false},
                {"sources", {base::member(run.task, "conversationId")}},
                {"agentId", base::member(run.task, "agentId")}};
    store::mark_if_private(common, run.task);
    Notes notes{run.db, project, std::move(common)};
    Json texts = Json::array();
    std::size_t remaining_bytes = max_listed_bytes;
    for (const Json& request : requests) {
        const std::string text = base::without_credentials(base::text(request, "text"), run.language);
        if (text.size() <= remaining_bytes) texts.push_back(text);
        remaining_bytes -= std::min(remaining_bytes, text.size());
        notes.add(std::string{base::first_characters(text, 500)});
    }
    if (notes.save() && base::flag(run.task, store::task::is_private)) run.post_note("notes-private", {});
    run.changes["savedNotes"] = std::move(texts);
}

void update_todos(EndedRun& run, const std::vector<Json>& requests) {
    Json titles = base::array(run.task, "todosUpdated");
    for (const Json& request : requests) {
        try {
            const Json title = update_todo(run, request)["title"];
            if (std::ranges::count(titles, title) == 0) titles.push_back(title);
        } catch (const Failure& failure) {
            run.post_note("task-not-saved", {failure.what()});
        }
    }
    if (!titles.empty()) run.changes["todosUpdated"] = std::move(titles);
}

// Whether the agent has replaced a change that the user made during the run. The agent knows the plans only
// as they were at its start.
bool replaces_unseen_change(const EndedRun& run, const Json& plan) {
    const Json& versions = base::array(plan, "versions");
    return base::text_equals(plan, "updatedBy", "agent") && !versions.empty() &&
           base::text_equals(versions[0], "by", "user") &&
           base::integer(versions[0], "at") > base::integer(run.task, "startedAt");
}

void save_plans(EndedRun& run, const std::vector<Json>& requests) {
    Json titles = base::array(run.task, "plansUpdated");
    for (const Json* const request : last_request_per_plan(requests)) {
        const std::string title{base::text(*request, "title")};
        try {
            const Json plan =
                planning::save_plan(run.db, run.agent(), title, base::text(*request, "text"), "agent");
            titles.push_back(plan["title"]);
            if (replaces_unseen_change(run, plan)) run.post_note("plan-changed-by-both", {plan["title"]});
        } catch (const Failure& failure) {
            run.post_note("plan-not-saved", {title, failure.what()});
        }
    }
    if (!titles.empty()) run.changes["plansUpdated"] = std::move(titles);
}

void save_proposals(EndedRun& run, const std::vector<Json>& requests) {
    Json cards = base::array(run.task, "cardProposals");
    for (const Json& request : requests) {
        if (base::text_equals(request, "kind", "skill")) {
            propose_skill(run, request);
        } else if (const std::string id = propose_card_update(run, request); !id.empty()) {
            cards.push_back(id);
        }
    }
    if (!cards.empty()) run.changes["cardProposals"] = std::move(cards);
}

}  // namespace agents
