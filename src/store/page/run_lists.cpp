#include "store/page/run_lists.h"

#include <algorithm>
#include <unordered_set>

#include "base/failure.h"
#include "base/text.h"
#include "store/chats/search.h"
#include "store/purposes.h"
#include "store/quick_record.h"
#include "store/record_index.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace store {

namespace {

constexpr std::string_view shown_members[] = {"access",
                                              "accessNote",
                                              "accountId",
                                              "agentId",
                                              "allowedCommands",
                                              "answeredBy",
                                              "askedBy",
                                              "attachments",
                                              "beyondUndo",
                                              "branch",
                                              "cardProposals",
                                              "changedOutside",
                                              "changesError",
                                              "chatPrompt",
                                              "checkpoint",
                                              "chosenFiles",
                                              "continued",
                                              "conversationId",
                                              "createdAt",
                                              "discarded",
                                              "effort",
                                              "error",
                                              "executionMode",
                                              "failureKind",
                                              "finishedAt",
                                              "generatedImages",
                                              "id",
                                              "isolated",
                                              "mediaPreparation",
                                              "merged",
                                              "model",
                                              "needsUser",
                                              "notices",
                                              "originConversation",
                                              "output",
                                              "partialOutput",
                                              "pendingMerge",
                                              "plan",
                                              "plansUpdated",
                                              "postsKnown",
                                              "postsTaken",
                                              "projectId",
                                              "prompt",
                                              "reverted",
                                              "revertedFiles",
                                              "reviewId",
                                              "reviewOf",
                                              "scheduleId",
                                              "scheduleProposals",
                                              "startedAt",
                                              "status",
                                              "switchedForTask",
                                              "teamRunId",
                                              "teamStage",
                                              "todosUpdated",
                                              "usage",
                                              "userMessageFor",
                                              "waitsBecause",
                                              "workflowRunId",
                                              "workingFolderCanonical"};

// Returns whether the text was shortened.
bool shorten_text(Json& value) {
    constexpr std::size_t max_length = 600;
    constexpr std::size_t shown = 400;
    if (!value.is_string() || value.get_ref<const std::string&>().size() <= max_length) return false;
    value = base::shorten(value.get_ref<const std::string&>(), shown);
    return true;
}

// Adds the beginnings of the first texts in the list `member`, such as messages to other agents.
// `text_member`: the member of an item that contains its text. Returns whether something was left out.
bool add_excerpts(Json& run, const char* member, const char* text_member, Json texts) {
    constexpr std::size_t max_texts = 20;
    if (!texts.is_array() || texts.empty()) return false;
    bool is_cut = texts.size() > max_texts;
    if (is_cut) texts.erase(texts.begin() + max_texts, texts.end());
    for (Json& text : texts)
        is_cut |= shorten_text(text.is_object() ? text[text_member] : text);
    run[member] = std::move(texts);
    return is_cut;
}

// `count`: set if the record lists only the first changes.
bool add_changes(Json& run, Json changes, const Json& count) {
    constexpr std::size_t shown = 200;
    if (!changes.is_array() || changes.empty()) return false;
    run["changeCount"] = count.is_number() ? count : Json(changes.size());
    const bool is_long = changes.size() > shown;
    if (is_long) changes.erase(changes.begin() + shown, changes.end());
    run["changes"] = std::move(changes);
    return is_long;
}

bool add_steps(Json& run, const QuickRecord& record) {
    if (!record.has_items("activity")) return false;
    std::size_t steps = 0;
    for (const char* const member : {"activity", task::last_steps}) {
        for (const Json& entry : record.value(member))
            steps += base::text_equals(entry, "kind", "say") ? 0 : 1;
    }
    run["steps"] = steps;
    return true;
}

bool add_attempts(Json& run, const Json& attempts) {
    if (!attempts.is_array() || attempts.empty()) return false;
    Json& shown = run["attempts"] = shown_attempts(attempts);
    bool is_cut = false;
    for (Json& attempt : shown)
        is_cut |= shorten_text(attempt["said"]);
    return is_cut;
}

bool add_checks(Json& run, Json checks) {
    if (!checks.is_object()) return false;
    const bool is_cut = shorten_text(checks["output"]);
    run["checks"] = std::move(checks);
    return is_cut;
}

Json serialize_run(const StoredRun& stored) {
    const QuickRecord record{stored.sealed};
    Json run{{"row", stored.row}, {"hasDiff", !record.text("diff").empty()}};
    if (is_hidden_run(record)) run["hidden"] = true;
    bool is_cut = false;
    for (const std::string_view name : shown_members) {
        Json value = record.value(name);
        if (value.is_null()) continue;
        is_cut |= shorten_text(value);
        run[std::string{name}] = std::move(value);
    }
    is_cut |= add_changes(run, record.value("changes"), record.value("changeCount"));
    is_cut |= add_checks(run, record.value("checks"));
    is_cut |= add_steps(run, record);
    is_cut |= add_attempts(run, record.value("attempts"));
    for (const auto& [member, words] : {std::pair{"askedAgents", "message"}, std::pair{"postsLost", "text"},
                                        std::pair{"savedNotes", "message"}})
        is_cut |= add_excerpts(run, member, words, record.value(member));
    if (is_cut) run["cut"] = true;
    return run;
}

// Selects the latest run of each team, and none while the team still works. Expects the latest runs first.
class Teams {
  public:
    explicit Teams(Connection& db) : db_(db) {}
    bool is_latest_run(std::string_view team) {
        if (team.empty()) return true;
        if (!seen_.emplace(team).second) return false;
        const Record run = load_record(db_, Table::settings, team);
        return !run || !base::text_equals(*run, "status", "running");
    }

  private:
    Connection& db_;
    std::unordered_set<std::string> seen_;
};

std::optional<StoredRun> load_run(Connection& db, std::int64_t row) {
    Rows stored = db.query("SELECT payload FROM main.tasks WHERE rowid=?1", row);
    if (!stored.next()) return std::nullopt;
    return StoredRun{row, stored.text_copy(0)};
}

// Returns the rows of the runs among the search hits.
std::unordered_set<std::int64_t> rows_of_hits(Connection& db, const std::vector<std::string>& hits) {
    constexpr std::string_view tasks = "tasks:";
    std::unordered_set<std::int64_t> rows;
    for (const std::string_view hit : hits) {
        if (!hit.starts_with(tasks)) continue;
        Rows found = db.query("SELECT rowid FROM main.tasks WHERE id=?1", hit.substr(tasks.size()));
        if (found.next()) rows.insert(found.integer(0));
    }
    return rows;
}

}  // namespace

Json shown_attempts(const Json& attempts) {
    Json shown = Json::array();
    for (const Json& attempt : attempts)
        shown.push_back({{"said", base::member(attempt, "said")}, {"next", base::member(attempt, "next")}});
    return shown;
}

std::vector<StoredRun> load_runs(Connection& db, const std::set<std::int64_t>& rows) {
    std::vector<StoredRun> runs;
    for (const std::int64_t row : rows) {
        if (auto run = load_run(db, row)) runs.push_back(std::move(*run));
    }
    return runs;
}

Json serialize_runs(const std::vector<StoredRun>& runs) {
    Json list = Json::array();
    for (const StoredRun& run : runs) {
        try {
            list.push_back(serialize_run(run));
        } catch (const Failure&) {
            // Left out. The start has counted it as unreadable.
        }
    }
    return list;
}

std::vector<StoredRun> current_runs(Connection& db) {
    std::set<std::int64_t> rows;
    for (const RecordFilter& filter :
         {RecordFilter{.statuses = open_task_states}, RecordFilter{.is_undecided = true}}) {
        for (const std::int64_t row : find_rows(db, Table::tasks, filter))
            rows.insert(row);
    }
    Rows latest = db.query("SELECT rowid FROM main.tasks ORDER BY rowid DESC LIMIT 100");
    while (latest.next())
        rows.insert(latest.integer(0));
    // Adds the latest run of an agent, even if many quick questions followed. It tells the page that the user
    // has agents at work.
    Rows of_agent =
        db.query("SELECT max(row) FROM temp.record_index WHERE table_id=?1 AND agent<>'' AND hidden=0",
                 static_cast<int>(Table::tasks));
    if (of_agent.next() && of_agent.integer(0) > 0) rows.insert(of_agent.integer(0));
    return load_runs(db, rows);
}

std::string account_with_files(Connection& db, std::string_view conversation) {
    fill_record_index(db, Table::tasks);
    Rows latest = db.query(
        "SELECT account FROM temp.record_index INDEXED BY record_conversation "
        "WHERE table_id=?1 AND conversation=?2 AND files=1 ORDER BY row DESC LIMIT 1",
        static_cast<int>(Table::tasks), conversation);
    return latest.next() ? latest.text_copy(0) : "";
}

EndedSearch read_ended_search(const Json& filters) {
    return {.query = std::string{base::text(filters, "query")},
            .agent = std::string{base::text(filters, "agent")},
            .project = std::string{base::text(filters, "project")},
            .statuses = base::array(filters, "statuses").empty() ? Json(ended_task_states)
                                                                 : base::array(filters, "statuses"),
            .has_changes = base::flag(filters, "changed"),
            .offset = static_cast<std::size_t>(std::max<std::int64_t>(base::integer(filters, "offset"), 0))};
}

EndedRuns find_ended_runs(Connection& db, const EndedSearch& search) {
    constexpr std::size_t page_size = 100;
    std::optional<std::unordered_set<std::int64_t>> matching_rows;
    if (const auto hits = find_text(db, search.query)) matching_rows = rows_of_hits(db, *hits);
    fill_record_index(db, Table::tasks);
    Rows rows = db.query(
        "SELECT row,task FROM temp.record_index WHERE table_id=?1 AND hidden=0 AND (?2='' OR agent=?2) AND "
        "(?3='' OR project=?3) AND changed>=?4 AND status IN(SELECT value FROM json_each(?5)) "
        "ORDER BY ended DESC,row DESC",
        static_cast<int>(Table::tasks), search.agent, search.project, search.has_changes,
        base::serialize_json(search.statuses));
    EndedRuns found;
    found.indexing = matching_rows && index_state(db) == IndexState::building;
    Teams teams{db};
    while (rows.next()) {
        const std::int64_t row = rows.integer(0);
        if (matching_rows && !matching_rows->contains(row)) continue;
        if (!teams.is_latest_run(rows.text(1))) continue;
        if (found.total++ < search.offset || found.page.size() == page_size) continue;
        if (auto run = load_run(db, row)) found.page.push_back(std::move(*run));
    }
    return found;
}

}  // namespace store
