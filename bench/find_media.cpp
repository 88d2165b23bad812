// Measures the regular work of the app with a library of 500 pictures and 300 jobs, beside 20,000 other
// records in the same table, while tool servers write to the workspace.
#include "measure.h"
#include "no_desktop.h"
#include "promotion/media_job_runner.h"
#include "store/change_log.h"
#include "store/record_index.h"
#include "store/records.h"

namespace {

void fill(store::Connection& db) {
    store::Savepoint savepoint{db, "fill"};
    save_record(db, store::Table::projects, {{"id", "shop"}, {"name", "Shop"}});
    const auto add = [&](const std::string& id, const char* kind, std::size_t bytes, const char* status) {
        save_record(db, store::Table::attachments,
                    {{"id", id},
                     {"kind", kind},
                     {"projectId", "shop"},
                     {"status", status},
                     {"text", std::string(bytes, 'x')}});
    };
    for (int i = 0; i < 20'000; ++i)
        add("file-" + std::to_string(i), "chat-file", 1500, "");
    for (int i = 0; i < 499; ++i)
        add("media-" + std::to_string(i), "promotion-asset", 400, "");
    for (int i = 0; i < 300; ++i)
        add("media-job-" + std::to_string(i), "promotion-media-job", 1500, "ready");
    savepoint.release();
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("find_media FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    fill(*workspace.lock());

    bench::NoDesktop desktop;
    store::ActiveWork active;
    const store::Profile profile{folder, workspace, desktop, active, [](auto, auto&) {}};
    promotion::MediaJobRunner host{profile, [](auto&, auto&, auto&) { return Json::array(); }};
    store::Connection other{workspace.file(), store::Connection::read_write};
    store::open_record_index(other);
    store::enable_change_log(other);

    std::vector<double> passes;
    std::vector<double> lists;
    std::vector<double> limits;
    for (int i = 0; i < 101; ++i) {
        save_record(other, store::Table::settings, {{"id", "written"}, {"by", i}});
        passes.push_back(bench::milliseconds([&] { host.run_pass(); }));
        lists.push_back(
            bench::milliseconds([&] { promotion::list_project_media(*workspace.lock(), "shop"); }));
        limits.push_back(
            bench::milliseconds([&] { promotion::check_media_library_limit(*workspace.lock(), "shop", 1); }));
    }
    bench::print("the first look", passes.front());
    bench::print("a look after somebody has written", passes);
    bench::print("the library", lists);
    bench::print("whether there is room", limits);
    std::vector<double> idle;
    for (int i = 0; i < 1001; ++i)
        idle.push_back(bench::milliseconds([&] { host.run_pass(); }));
    bench::print("a look when nothing has happened", idle);
}
