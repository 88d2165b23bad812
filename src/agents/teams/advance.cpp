#include "agents/teams/advance.h"

#include "agents/teams/member_task.h"
#include "agents/teams/outcome.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/claude/plugins.h"
#include "runs/run_artifacts.h"
#include "store/records.h"
#include "store/settings.h"

namespace teams {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::vector<Record> tasks_of(Connection& db, const Json& run) {
    std::vector<Record> tasks;
    for (const std::string& id : base::texts(run, "taskIds")) {
        if (Record task = store::load_record(db, Table::tasks, id)) tasks.push_back(std::move(task));
    }
    return tasks;
}

Step find_next_step(Connection& db, const Json& run, const Json& task, const std::string& plugins) {
    return next_step(run, task,
                     {.tasks = tasks_of(db, run),
                      .plugins = plugins,
                      .truncation_note = base::localize_text(store::interface_language(db), "team-partial")});
}

// Saves the next state of the team and queues its next task. At the end of the team, posts its answer in the
// same transaction.
void save_step(Connection& db, const std::filesystem::path& profile, Step step, const Json& task) {
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot advance team transaction", [&] { savepoint.emplace(db, "team_advance"); });
    if (step.next) {
        queue_member_task(db, profile, step.run, std::move(*step.next));
    } else {
        store::save_record(db, Table::settings, step.run);
        post_outcome(db, step.run, task);
        runs::save_memory_note(db, task, base::text(step.run, "finalOutput"));
    }
    base::or_fail("Cannot save team stage", [&] { savepoint->release(); });
}

void block_team(Connection& db, Json run, const Json& task, const char* reason) {
    run.update({{"status", "blocked"}, {"error", reason}, {"finishedAt", base::now_seconds()}});
    store::Savepoint savepoint{db, "team_block"};
    store::save_record(db, Table::settings, run);
    post_outcome(db, run, task);
    savepoint.release();
}

}  // namespace

std::string list_plugins() {
    std::vector<std::string> names;
    for (const std::string& plugin : providers::read_claude_plugins().names)
        names.push_back(plugin.substr(0, plugin.find('@')));
    return base::join(names, ", ");
}

void advance(runs::FinishedRun& finished) {
    const Json& task = finished.task;
    const auto id = base::optional_text(task, "teamRunId");
    // The app is closing. Its next start marks the whole team as interrupted.
    if (!id || base::text_equals(task, "status", "interrupted")) return;
    const std::string plugins = list_plugins();
    const auto db = finished.profile.workspace.lock();
    const Record stored = store::load_record_strict(*db, Table::settings, *id);
    if (!stored) throw Failure{"Team workflow missing"};
    if (!base::text_equals(*stored, "status", "running") ||
        base::member(*stored, "activeTaskId") != base::member(task, "id"))
        return;
    Json run = *stored;
    try {
        Step step = find_next_step(*db, run, task, plugins);
        run = step.run;  // keeps the results so far even if the next member can't start
        const bool has_next_task = step.next.has_value();
        save_step(*db, finished.profile.folder, std::move(step), task);
        finished.is_continued = has_next_task;
    } catch (const std::exception& failure) {
        block_team(*db, std::move(run), task, failure.what());
    }
}

}  // namespace teams
