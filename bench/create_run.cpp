// Measures the time from a message of the user to the start of its run. create_run FOLDER
// Good size: make_workspace FOLDER tasks=20000 task_bytes=100000 conversations=3000 messages=20

#include <atomic>

#include "app/run_steps.h"
#include "base/time.h"
#include "measure.h"
#include "memory/memory_entries.h"
#include "no_desktop.h"
#include "providers/run.h"
#include "runs/new_run.h"
#include "store/chats/conversations.h"
#include "store/records.h"

namespace {

using store::Table;

constexpr const char* words[] = {"invoice", "garden", "server", "holiday", "recipe", "budget", "letter"};

std::string text(int number, int length) {
    std::string made;
    for (int i = 0; i < length; ++i)
        made += std::string{words[(number * 31 + i * i) % 7]} + std::to_string((number + i) % 97) + ' ';
    return made;
}

// Adds a project with 500 completed runs. Returns a new chat in it.
std::string add_project(store::Connection& db) {
    store::save_record(db, Table::accounts,
                       {{"id", "service"},
                        {"method", "api"},
                        {"provider", "p"},
                        {"status", "connected"},
                        {"capabilities", {"chat"}}});
    store::save_record(db, Table::projects,
                       {{"id", "p"}, {"name", "Project"}, {"instructions", text(1, 200)}});
    store::save_record(db, Table::agents,
                       {{"id", "a"}, {"name", "Ada"}, {"permission", "read-only"}, {"autoApprove", true}});
    for (int i = 0; i < 500; ++i) {
        memory::remember_run(db,
                             {{"id", "digest-" + std::to_string(i)},
                              {"status", "completed"},
                              {"projectId", "p"},
                              {"agentId", "a"}},
                             text(i, 40), text(i + 3, 200));
    }
    return store::create_conversation(db, "service", "p", "a");
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("create_run FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    std::atomic<int> started = 0;
    runs::Queue queue{profile, [&](Json task, store::ActiveWork::Entry work) {
                          started = started + 1;
                          started.notify_all();
                          providers::Run run{profile, std::move(task), std::move(work)};
                          run.task()["status"] = "completed";
                          run.save();
                      }};
    const std::string conversation = add_project(*workspace.lock());

    std::vector<double> times;
    for (int i = 0; i < 101; ++i) {
        const double time = bench::milliseconds([&] {
            runs::create_run(profile, queue,
                             {.request = {.conversation = conversation,
                                          .account = "service",
                                          .agent = "a",
                                          .model = "m",
                                          .prompt = text(i, 50),
                                          .include_context = true}});
            started.wait(i);
        });
        if (i == 0) {
            bench::print("the first run after the start", time);
        } else {
            times.push_back(time);
        }
        while (!active.keys("run:").empty())
            std::this_thread::yield();
    }
    bench::print("from the message to its run", std::move(times));
}
