// Measures the cost of following an agent that answers in 100,000 pieces of 20 bytes. stream_agent FOLDER

#include <ctime>

#include "base/files.h"
#include "measure.h"
#include "no_desktop.h"
#include "providers/turn.h"
#include "store/records.h"

namespace {

constexpr int pieces = 100'000;

std::string message(int number, const std::string& text) {
    return R"({"type":"assistant","message":{"id":"msg_)" + std::to_string(number) +
           R"(","role":"assistant","content":[{"type":"text","text":")" + text +
           R"("}],"usage":{"input_tokens":12,"cache_read_input_tokens":40,"output_tokens":1}}})"
           "\n";
}

// Returns each piece as a message of its own.
std::string many_messages() {
    std::string events;
    for (int i = 0; i < pieces; ++i)
        events += message(i / 100, "twenty bytes of text");
    return events + R"({"type":"result","result":"Done"})" + "\n";
}

// Returns one answer that grows with each piece.
std::string streamed_answer() {
    std::string events, answer;
    for (int i = 0; i < pieces; ++i) {
        events += R"({"type":"stream_event","event":{"type":"content_block_delta","index":0,"delta":)"
                  R"({"type":"text_delta","text":"twenty bytes of text"}},"parent_tool_use_id":null,)"
                  R"("session_id":"ac2df572-979a-43df-97b8-5f84a2a3a701",)"
                  R"("uuid":"07dd2f72-775d-42cf-b786-0bf7e1ddad3e","api_message_id":"msg_0"})"
                  "\n";
        answer += "twenty bytes of text";
    }
    return events + message(0, answer) + R"({"type":"result","result":")" + answer + "\"}\n";
}

void measure(store::Profile& profile, const char* name, const std::string& events) {
    base::write_file(profile.folder / "claude.events", events);
    const Json task{{"id", name}, {"accountId", "mine"}, {"logs", Json::array()}};
    providers::Run run{profile, task, profile.active.begin(std::string{"run:"} + name)};

    const long memory = bench::memory_in_megabytes();
    const std::clock_t before = std::clock();
    const double time = bench::milliseconds([&] { providers::run_turn(run); });
    std::puts(name);
    bench::print("  processor time", 1000.0 * static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC);
    bench::print("  until the answer", time);
    std::printf("%-44s %9ld MB\n", "  memory taken", bench::memory_in_megabytes() - memory);
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("stream_agent FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    base::write_file(folder / "claude", "#!/bin/sh\ncase $1 in --help) exit;; esac\nexec cat \"$0.events\"\n",
                     0700);

    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    store::save_record(
        *workspace.lock(), store::Table::accounts,
        {{"id", "mine"}, {"method", "claude-code"}, {"executable", (folder / "claude").string()}});
    measure(profile, "a growing answer", streamed_answer());
    measure(profile, "a message for each piece", many_messages());
}
