// Simulates days of work: messages, their runs and answers, while a page follows them. Shows whether the last
// runs are as fast as the first, and how much memory stays in use. many_runs FOLDER [runs=10000] [answer
// bytes=2000]

#include <atomic>

#include "app/run_steps.h"
#include "measure.h"
#include "no_desktop.h"
#include "platform/memory.h"
#include "runs/new_run.h"
#include "runs/task_execution.h"
#include "store/chats/listing.h"
#include "store/page/workspace_changes.h"
#include "store/records.h"

namespace {

using store::Table;

std::string text(int number, int bytes) {
    constexpr int vocabulary = 30'000;
    std::string made;
    for (int i = 0; std::ssize(made) < bytes; ++i) {
        const int rare = (number * 7919 + i * i) % vocabulary;
        made += "word" + std::to_string(i % 3 ? rare % 300 : rare) + ' ';
    }
    return made;
}

// Simulates an agent that uses its tools and answers.
providers::Turn work(providers::Run& run, int number, int answer_bytes) {
    std::vector<Json> steps;
    for (int i = 0; i < 40; ++i)
        steps.push_back(
            {{"kind", "read"}, {"text", "/home/me/project/file-" + std::to_string(i)}, {"at", i}});
    run.add_activity(steps);
    for (int i = 0; i < 100; ++i)
        run.add_log(text(number + i, 200));
    run.add_answer(text(number, answer_bytes));
    return {run.answer(), {{"inputTokens", number}}};
}

void add_first_records(store::Connection& db) {
    save_record(db, Table::accounts,
                {{"id", "service"},
                 {"method", "api"},
                 {"provider", "p"},
                 {"status", "connected"},
                 {"capabilities", {"chat"}}});
    save_record(db, Table::agents,
                {{"id", "a"}, {"name", "Ada"}, {"permission", "read-only"}, {"autoApprove", true}});
}

struct Day {
    std::vector<double> runs;       // from the message to the end
    std::vector<double> refreshes;  // of the page
    std::vector<double> lists;      // of chats

    void print(int done) {
        std::printf("after %d runs: %ld MB\n", done, bench::memory_in_megabytes());
        bench::print("  a message and its answer", std::exchange(runs, {}));
        bench::print("  an update of the page", std::exchange(refreshes, {}));
        bench::print("  the list of chats", std::exchange(lists, {}));
    }
};

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("many_runs FOLDER [runs] [answer bytes]"), 2;
    const std::filesystem::path folder = arguments[1];
    const int max_runs = count > 2 ? std::stoi(arguments[2]) : 10'000;
    const int answer_bytes = count > 3 ? std::stoi(arguments[3]) : 2'000;
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    platform::configure_allocator();
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    std::atomic<int> number = 0;
    const runs::ExecutionOptions options{
        .run_turn = [&](providers::Run& run) { return work(run, number, answer_bytes); },
        .open_approvals = {}};
    runs::Queue queue{profile, [&](Json task, store::ActiveWork::Entry entry) {
                          runs::execute_task(profile, queue, options, std::move(task), std::move(entry));
                      }};
    add_first_records(*workspace.lock());

    std::string cursor;
    std::string chat;
    Day day;
    for (number = 1; number <= max_runs; ++number) {
        if (number % 10 == 1) chat = store::create_conversation(*workspace.lock(), "service", "", "a");
        day.runs.push_back(bench::milliseconds([&] {
            runs::create_run(profile, queue,
                             {.request = {.conversation = chat,
                                          .account = "service",
                                          .agent = "a",
                                          .model = "m",
                                          .prompt = text(number, 100),
                                          .include_context = true}});
            while (!active.keys("run:").empty())
                std::this_thread::yield();
        }));
        day.refreshes.push_back(bench::milliseconds([&] {
            const store::WorkspaceChanges changes = find_workspace_changes(*workspace.lock(), cursor);
            cursor = changes.cursor;
            serialize_workspace_changes(changes);
        }));
        day.lists.push_back(bench::milliseconds([&] {
            const store::SearchResults found = find_conversations(*workspace.lock(), {});
            list_conversations(found, {});
        }));
        if (number % (max_runs / 5) == 0) day.print(number);
    }
}
