// Measures how long a team waits between the work of its members. team FOLDER
// Good size: make_workspace FOLDER tasks=20000 task_bytes=100000 settings=5000 conversations=3000 messages=20

#include "agents/teams/start.h"
#include "app/run_steps.h"
#include "measure.h"
#include "no_desktop.h"
#include "runs/task_execution.h"
#include "store/chats/conversations.h"
#include "store/records.h"

namespace {

using Clock = std::chrono::steady_clock;
using store::Table;

Json add_team(store::Connection& db) {
    store::save_record(db, Table::accounts,
                       {{"id", "own"}, {"method", "claude-code"}, {"status", "connected"}});
    store::save_record(db, Table::projects, {{"id", "team"}, {"name", "Project"}});
    for (const char* const id : {"lead", "one", "two", "three"})
        store::save_record(db, Table::agents, {{"id", id}, {"accountId", "own"}, {"model", "opus"}});
    return {{"objective", "Plan the garden"},
            {"projectId", "team"},
            {"leadAgentId", "lead"},
            {"workerAgentIds", {"one", "two", "three"}},
            {"conversationId", store::create_conversation(db, "own", "team", "lead")},
            {"confirmed", true}};
}

const char* const plan =
    R"({"assignments":[{"agentId":"one","task":"Beds"},{"agentId":"two","task":"Paths"},)"
    R"({"agentId":"three","task":"Water"}]})";

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("team FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};

    Clock::time_point ended;
    std::vector<double> between;
    const runs::ExecutionOptions options{
        .run_turn =
            [&](providers::Run& run) {
                const bool plans = base::text_equals(run.task(), "teamStage", "planning");
                if (!plans)
                    between.push_back(
                        std::chrono::duration<double, std::milli>(Clock::now() - ended).count());
                std::string answer = plans ? plan : std::string(8000, 'x');
                run.add_answer(answer);
                ended = Clock::now();
                return providers::Turn{answer, Json::object()};
            },
        .open_approvals = {}};
    runs::Queue queue{profile, [&](Json task, store::ActiveWork::Entry work) {
                          runs::execute_task(profile, queue, options, std::move(task), std::move(work));
                      }};
    Json request = add_team(*workspace.lock());
    std::vector<double> previews;
    for (int i = 0; i < 21; ++i) {
        Json scope;
        previews.push_back(bench::milliseconds([&] { scope = teams::preview(profile, request); }));
        request["digest"] = scope["digest"];
        const std::string run = teams::start(profile, queue, request)["id"];
        while (base::text_equals(*store::load_record(*workspace.lock(), Table::settings, run), "status",
                                 "running") ||
               !active.keys("run:").empty())
            std::this_thread::sleep_for(std::chrono::milliseconds{1});
    }
    bench::print("what four members may do", std::move(previews));
    bench::print("from one member's end to the next one's start", std::move(between));
}
