// Measures how fast records are saved while eight agents use the Agent Client Protocol, each with 200,000
// pieces of text and 5,000 tool calls, and how soon an agent is stopped. acp_runs FOLDER

#include <atomic>
#include <future>

#include "base/failure.h"
#include "base/files.h"
#include "measure.h"
#include "no_desktop.h"
#include "providers/turn.h"
#include "store/records.h"

namespace {

constexpr int runs_at_once = 8;
constexpr int pieces = 200'000;
constexpr int calls = 5000;

std::string update(const std::string& content) {
    return R"({"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"s","update":)" + content +
           "}}\n";
}

std::string long_session() {
    std::string messages = R"({"jsonrpc":"2.0","id":1,"result":{"protocolVersion":1}})"
                           "\n"
                           R"({"jsonrpc":"2.0","id":2,"result":{"sessionId":"s"}})"
                           "\n";
    for (int i = 0; i < pieces; ++i) {
        messages += update(
            R"({"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"twenty bytes of text"}})");
        if (i % (pieces / calls) == 0)
            messages += update(R"({"sessionUpdate":"tool_call","toolCallId":")" + std::to_string(i) +
                               R"(","kind":"read","title":"Read a file","status":"completed"})");
    }
    return messages + R"({"jsonrpc":"2.0","id":3,"result":{"stopReason":"end_turn"}})" + "\n";
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("acp_runs FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    base::write_file(folder / "talk", long_session());
    base::write_file(folder / "agent", "#!/bin/sh\nread -r _\ncat \"${0%agent}talk\"\nsleep 1\n", 0700);
    base::write_file(folder / "silent",
                     "#!/bin/sh\nread -r _\nhead -n 2 \"${0%silent}talk\"\nwhile read -r line; do\n"
                     "case $line in *session/cancel*) echo '{\"id\":3,\"result\":{\"stopReason\":"
                     "\"cancelled\"}}';; esac\ndone\n",
                     0700);

    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    std::atomic<long> events = 0;
    store::Profile profile{folder, workspace, desktop, active,
                           [&](std::string_view, const Json&) { ++events; }};
    for (const char* const name : {"agent", "silent"})
        store::save_record(
            *workspace.lock(), store::Table::accounts,
            {{"id", name}, {"method", "acp"}, {"profile", "default"}, {"command", (folder / name).string()}});
    const auto start = [&](const std::string& id, const char* account) {
        return std::async(std::launch::async, [&profile, &active, id, account] {
            providers::Run run{profile,
                               {{"id", id}, {"accountId", account}, {"logs", Json::array()}},
                               active.begin("run:" + id)};
            try {
                providers::run_turn(run);
            } catch (const Failure& failure) {
                if (!run.is_stopped()) std::puts(failure.what());
            }
        });
    };

    std::vector<std::future<void>> running;
    std::vector<double> saves;
    const double all = bench::milliseconds([&] {
        for (int i = 0; i < runs_at_once; ++i)
            running.push_back(start("busy-" + std::to_string(i), "agent"));
        for (int i = 0; !active.keys().empty() || i < 10; ++i) {
            saves.push_back(bench::milliseconds([&] {
                store::save_record(*workspace.lock(), store::Table::memory,
                                   {{"id", "note"}, {"text", "typed " + std::to_string(i)}});
            }));
            std::this_thread::sleep_for(std::chrono::milliseconds{5});
        }
        running.clear();
    });
    bench::print("until all have answered", all);
    bench::print("a record, saved meanwhile", std::move(saves));
    std::printf("%ld events, %ld MB\n", events.load(), bench::memory_in_megabytes());

    std::future<void> silent = start("silent", "silent");
    std::this_thread::sleep_for(std::chrono::seconds{1});
    bench::print("a stop, until the agent has ended", bench::milliseconds([&] {
                     active.stop("run:silent", "user");
                     silent.wait();
                 }));
}
