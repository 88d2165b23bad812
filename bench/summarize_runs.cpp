// Measures the statistics and the usage report while a run saves its record, and how long the run waits.
// summarize_runs FOLDER
// Good size: make_workspace FOLDER tasks=100000 task_bytes=3000 conversations=5000 messages=2

#include <thread>

#include "base/time.h"
#include "measure.h"
#include "statistics/usage.h"
#include "statistics/work.h"
#include "store/chats/conversations.h"
#include "store/records.h"

namespace {

using store::Table;

// Saves the record of a run every 20 ms.
class Writer {
  public:
    explicit Writer(store::Workspace& workspace) : workspace_(workspace) {}
    void stop() {
        thread_.request_stop();
        thread_.join();
        bench::print("a run saves itself beside", std::move(waits_));
    }

  private:
    void write(const std::stop_token& stop) {
        Json task = *load_record(*workspace_.lock(), Table::tasks, "task-7");
        while (!stop.stop_requested()) {
            waits_.push_back(bench::milliseconds([&] {
                task["output"] = std::to_string(waits_.size());
                save_record(*workspace_.lock(), Table::tasks, task);
            }));
            std::this_thread::sleep_for(std::chrono::milliseconds{20});
        }
    }
    store::Workspace& workspace_;
    std::vector<double> waits_;
    std::jthread thread_{[this](const std::stop_token& stop) { write(stop); }};
};

void measure(store::Workspace& workspace, const char* what) {
    const auto repeat = [&](const char* name, auto&& work) {
        std::vector<double> times;
        for (int i = 0; i < 50; ++i)
            times.push_back(bench::milliseconds(work));
        bench::print(name, std::move(times));
    };
    std::puts(what);
    Writer writer{workspace};
    bench::print("  first statistics",
                 bench::milliseconds([&] { statistics::summarize_work(workspace, 365); }));
    repeat("  next statistics", [&] { statistics::summarize_work(workspace, 365); });
    repeat("  usage report", [&] { statistics::report_usage(workspace, 0); });
    writer.stop();
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("summarize_runs FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    const long before = bench::memory_in_megabytes();
    const base::TestClock clock{1'700'000'000 + 100'000 * 60};  // time of the last run in the workspace
    measure(workspace, "with a run beside");
    std::printf("%ld MB more than before\n", bench::memory_in_megabytes() - before);
}
