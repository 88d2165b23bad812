// What it costs to follow an agent that answers in 100,000 pieces of 20 bytes. follow_agent FOLDER

#include <ctime>

#include "base/files.h"
#include "measure.h"
#include "platform/desktop.h"
#include "providers/turn.h"
#include "store/records.h"

namespace {

constexpr int pieces = 100'000;

class NoDesktop : public platform::Desktop {
  public:
    bool open(const std::string&) override { return false; }
    bool reveal(const std::filesystem::path&) override { return false; }
    using Desktop::notify;
    void notify(const std::string&, const std::string&) override {}
    std::vector<std::filesystem::path> choose(const platform::FileDialog&) override { return {}; }
};

void write_program(const std::filesystem::path& program) {
    std::string said;
    for (int i = 0; i < pieces; ++i) {
        said += R"({"type":"assistant","message":{"id":"msg_)" + std::to_string(i / 100) +
                R"(","role":"assistant","content":[{"type":"text","text":"twenty bytes of text"}],)"
                R"("usage":{"input_tokens":12,"cache_read_input_tokens":40,"output_tokens":1}}})"
                "\n";
    }
    base::write_file(program.string() + ".events", said + R"({"type":"result","result":"Done"})" + "\n");
    base::write_file(program, "#!/bin/sh\ncase $1 in --help) exit;; esac\nexec cat \"$0.events\"\n", 0700);
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("follow_agent FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    write_program(folder / "claude");

    store::Workspace workspace{folder / "workspace.sqlite3"};
    NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    store::save_record(
        *workspace.lock(), store::Table::accounts,
        {{"id", "mine"}, {"method", "claude-code"}, {"executable", (folder / "claude").string()}});
    const Json task{{"id", "long"}, {"accountId", "mine"}, {"logs", Json::array()}};
    providers::Run run{profile, task, active.begin("run:long")};

    const long memory = bench::memory_in_megabytes();
    const std::clock_t before = std::clock();
    const double time = bench::milliseconds([&] { providers::run_turn(run); });
    bench::print("processor time", 1000.0 * static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC);
    bench::print("until the answer", time);
    std::printf("%-44s %9ld MB\n", "memory taken", bench::memory_in_megabytes() - memory);
}
