// Measures the description of to-dos and plans for a prompt beside 5,000 settings rows, and how long a
// thousand notes of one run take while another thread needs the workspace.
#include <atomic>
#include <thread>

#include "agents/requests.h"
#include "app/run_steps.h"
#include "base/files.h"
#include "measure.h"
#include "no_desktop.h"
#include "planning/plans.h"
#include "planning/todos.h"
#include "store/chats/conversations.h"
#include "store/records.h"
#include "tools/agents/request_folder.h"
#include "tools/agents/request_log.h"

namespace {

using store::Table;

void fill(store::Connection& db) {
    store::Savepoint savepoint{db, "fill"};
    store::save_record(db, Table::accounts, {{"id", "a"}, {"method", "api"}, {"status", "connected"}});
    store::save_record(db, Table::agents, {{"id", "ada"}, {"name", "Ada"}, {"projects", {"p"}}});
    store::save_record(db, Table::projects, {{"id", "p"}, {"name", "Project"}});
    for (int i = 0; i < 5000; ++i)
        store::save_record(db, Table::settings,
                           {{"id", "row:" + std::to_string(i)}, {"text", std::string(2000, 'x')}});
    for (int i = 0; i < 12; ++i)
        planning::save_plan(db, "ada", "Plan " + std::to_string(i), std::string(10'000, 'x'), "agent");
    Json todos = Json::array();
    for (int i = 0; i < 500; ++i) {
        todos.push_back({{"id", std::to_string(i)},
                         {"title", "Task " + std::to_string(i)},
                         {"note", std::string(500, 'x')},
                         {"owner", i % 2 ? "user" : "ada"},
                         {"status", i % 3 ? "open" : "done"}});
    }
    store::save_record(db, Table::settings, {{"id", "todos"}, {"kind", "todos"}, {"items", todos}});
    savepoint.release();
}

}  // namespace

int main() {
    std::string folder = std::filesystem::temp_directory_path() / "tavrel-bench-XXXXXX";
    if (!::mkdtemp(folder.data())) return 1;
    bench::use_home_in(folder);
    app::register_run_steps();
    {
        store::Workspace workspace{std::filesystem::path{folder} / "workspace.sqlite3"};
        bench::NoDesktop desktop;
        store::ActiveWork active;
        store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
        runs::Queue queue{profile, [](const Json&, store::ActiveWork::Entry) {}};
        std::string chat;
        {
            const auto db = workspace.lock();
            fill(*db);
            chat = store::create_conversation(*db, "a", "p", "ada");
        }

        std::vector<double> durations;
        for (int i = 0; i < 200; ++i) {
            const auto db = workspace.lock();
            store::save_record(*db, Table::settings, {{"id", "row:1"}, {"text", std::to_string(i)}});
            durations.push_back(bench::milliseconds([&] {
                planning::describe_plans(planning::plans_of(*db, "ada"));
                planning::describe_todos(planning::open_todos_for(*db, "ada"));
            }));
        }
        bench::print("tasks and plans for a prompt", durations);

        std::vector<double> prepared;
        std::vector<double> carried_out;
        std::vector<double> waits;
        for (int i = 0; i < 20; ++i) {
            Json task{{"id", "t" + std::to_string(i)},
                      {"agentId", "ada"},
                      {"conversationId", chat},
                      {"projectId", "p"},
                      {"prompt", "x"},
                      {"status", "completed"}};
            store::save_record(*workspace.lock(), Table::tasks, task);
            std::filesystem::path requests;
            prepared.push_back(bench::milliseconds(
                [&] { requests = agent_tools::prepare_request_folder(workspace, folder, task); }));
            for (int note = 0; note < 1000; ++note)
                agent_tools::log_request(
                    requests, {{"kind", "note"}, {"text", std::to_string(i) + " " + std::to_string(note)}});
            std::atomic<bool> ended = false;
            std::jthread other{[&] {
                while (!ended) {
                    waits.push_back(bench::milliseconds([&] { workspace.lock(); }));
                    std::this_thread::sleep_for(std::chrono::microseconds{200});
                }
            }};
            runs::FinishedRun run{profile, queue, task};
            carried_out.push_back(bench::milliseconds([&] { agents::handle_requests(run); }));
            ended = true;
        }
        bench::print("the folder of requests", prepared);
        bench::print("1,000 notes of one run", carried_out);
        bench::print("  others waited meanwhile", waits);
    }
    std::filesystem::remove_all(folder);
}
