// Measures the pass that runs every 30 seconds while nothing is due, and what is evaluated over all runs: the
// journal and the chats with reports. check_schedules FOLDER, made with make_workspace FOLDER tasks=100000
// task_bytes=4000 answer_bytes=200 conversations=20000 messages=1

#include "app/run_steps.h"
#include "automation/journal.h"
#include "automation/reports.h"
#include "automation/runner.h"
#include "measure.h"
#include "no_desktop.h"
#include "store/records.h"

namespace {

using store::Table;

const automation::Moment noon{.now = 1'773'057'600, .date = {}, .minute = 720, .weekday = 1};

// Adds schedules that have already run today.
void add_schedules(store::Connection& db, const std::string& today) {
    for (int i = 0; i < 300; ++i) {
        const bool is_watch = i % 3 == 0;
        const std::string id = "schedule:" + std::to_string(i);
        save_record(db, Table::settings,
                    {{"id", id},
                     {"kind", "schedule"},
                     {"name", "Schedule " + std::to_string(i)},
                     {"prompt", std::string(2000, 'x')},
                     {"enabled", true},
                     {"watch", is_watch},
                     {"time", "07:00"},
                     {"until", "20:00"},
                     {"everyMinutes", 60},
                     {"days", {1, 2, 3, 4, 5, 6, 7}},
                     {"lastDate", today},
                     {"lastRunAt", noon.now - 60},
                     {"lastTaskId", "task-" + std::to_string(i)}});
        if (!is_watch) continue;
        Json pages = Json::object();
        for (int page = 0; page < 10; ++page)
            pages["https://example.org/" + std::to_string(page)] = std::string(60'000, 'x');
        save_record(db, Table::settings,
                    {{"id", "watch-pages:" + id}, {"kind", "watch-pages"}, {"pages", std::move(pages)}});
    }
}

void add_workflows(store::Connection& db, const std::string& today) {
    for (int i = 0; i < 50; ++i) {
        const std::string id = "workflow:" + std::to_string(i);
        save_record(db, Table::settings,
                    {{"id", id},
                     {"kind", "workflow"},
                     {"lastDate", today},
                     {"schedule", {{"enabled", true}, {"time", "07:00"}, {"days", {1, 2, 3, 4, 5}}}}});
        for (int run = 0; run < 20; ++run) {
            save_record(db, Table::settings,
                        {{"id", "workflow-run:" + std::to_string(i) + "-" + std::to_string(run)},
                         {"kind", "workflow-run"},
                         {"workflowId", id},
                         {"status", "completed"},
                         {"outputs", {{{"output", std::string(8000, 'x')}}}}});
        }
    }
}

template <class Work>
void repeat(const char* what, Work&& work) {
    bench::print((std::string{what} + ", first").c_str(), bench::milliseconds(work));
    std::vector<double> times;
    for (int i = 0; i < 100; ++i)
        times.push_back(bench::milliseconds(work));
    bench::print(what, std::move(times));
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("check_schedules FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    runs::Queue queue{profile, [](const Json&, const store::ActiveWork::Entry&) {}};
    automation::Moment now = noon;
    now.date = "2026-03-09";
    {
        const auto db = workspace.lock();
        store::Savepoint savepoint{*db, "fill"};
        add_schedules(*db, now.date);
        add_workflows(*db, now.date);
        savepoint.release();
    }
    automation::Runner runner{profile, queue};
    if (!runner.tick(now).empty()) return std::puts("something was due"), 1;
    repeat("a pass in which nothing is due", [&] { runner.tick(now); });
    const Json days = automation::journal_days(workspace);
    const std::string busy = days.back()["day"];
    repeat("the days of the journal", [&] { automation::journal_days(workspace); });
    repeat("a day of the journal", [&] { automation::journal_day(workspace, busy); });
    repeat("the chats with reports", [&] { automation::report_chats(workspace); });
}
