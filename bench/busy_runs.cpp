// Measures how fast the page gets the workspace while six agents work, each with 500 events a second.
// busy_runs FOLDER
// Good sizes: make_workspace FOLDER tasks=10000 conversations=2000 messages=10

#include <atomic>

#include "app/run_steps.h"
#include "measure.h"
#include "no_desktop.h"
#include "runs/task_execution.h"
#include "store/chats/organization.h"
#include "store/page/snapshot.h"
#include "store/records.h"

namespace {

constexpr int runs_at_once = 6;
constexpr auto between_events = std::chrono::milliseconds{2};
constexpr auto duration = std::chrono::seconds{20};

// Simulates an agent that writes, uses its tools and reports its token usage.
providers::Turn work(providers::Run& run) {
    const auto end = std::chrono::steady_clock::now() + duration;
    auto next = std::chrono::steady_clock::now();
    for (int i = 0; next < end; ++i) {
        if (i % 10 == 0) {
            run.add_activity({{{"kind", "tool"}, {"text", "Reading file " + std::to_string(i)}, {"at", i}}});
        } else {
            run.add_answer("some words of an answer ");
        }
        run.task()["usage"] = {{"output", i}};
        run.save_if_due();
        std::this_thread::sleep_until(next += between_events);
    }
    return {run.answer(), run.task()["usage"]};
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("busy_runs FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    std::atomic<long> events = 0;
    store::Profile profile{folder, workspace, desktop, active,
                           [&](std::string_view, const Json&) { ++events; }};
    const runs::ExecutionOptions options{.run_turn = work, .open_approvals = {}};
    runs::Queue queue{profile, [&](Json task, store::ActiveWork::Entry entry) {
                          runs::execute_task(profile, queue, options, std::move(task), std::move(entry));
                      }};
    for (int i = 0; i < runs_at_once; ++i) {
        const std::string number = std::to_string(i);
        save_record(*workspace.lock(), store::Table::tasks,
                    {{"id", "busy-" + number},
                     {"conversationId", "chat-" + number},
                     {"prompt", "Work"},
                     {"status", "queued"},
                     {"createdAt", 1},
                     {"logs", Json::array()},
                     {"requestMessages", {{{"role", "user"}, {"content", std::string(100'000, 'x')}}}}});
    }

    Json request = Json::object();
    const auto load_state = [&] {
        const store::Snapshot snapshot = take_snapshot(*workspace.lock(), request);
        const Json reply = serialize_snapshot(snapshot);
        request = {{"taskEpoch", reply["taskEpoch"]},
                   {"taskGeneration", reply["taskGeneration"]},
                   {"restDigest", reply["restDigest"]}};
    };
    load_state();
    queue.start_next();
    std::vector<double> reads;
    while (!active.keys().empty()) {
        reads.push_back(bench::milliseconds(load_state));
        std::this_thread::sleep_for(std::chrono::milliseconds{10});
    }
    bench::print("the workspace, read while six runs work", std::move(reads));
    std::printf("%ld events, %ld MB\n", events.load(), bench::memory_in_megabytes());
}
