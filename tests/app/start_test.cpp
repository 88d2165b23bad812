#include "app/start.h"

#include <filesystem>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <tavrel_version.h>

#include "../store/test_workspace.h"
#include "app/headless.h"
#include "app/single_instance.h"
#include "platform/child.h"
#include "platform/file_lock.h"
#include "platform/folders.h"
#include "platform/line_reader.h"
#include "store/records.h"

namespace {

namespace fs = std::filesystem;

HeadlessApp::Settings with_home(const fs::path& home, platform::Environment environment = {}) {
    return {.home = home, .environment = std::move(environment), .arguments = {}};
}

Json status_of(HeadlessApp& program) {
    return program.call("startup_database_status");
}

TEST(Startup, ASecondStartShowsTheRunningWindow) {
    // The folder's path is longer than a socket address may be.
    const std::string name(40, 'p');
    HeadlessApp first{{.home = {}, .environment = {{"QUARN_WORKSPACE_PROFILE", name}}, .arguments = {}}};
    EXPECT_EQ(status_of(first)["error"], nullptr);

    HeadlessApp second{with_home(
        first.home(), {{"QUARN_WORKSPACE_PROFILE", name}, {"XDG_ACTIVATION_TOKEN", "may take the focus"}})};
    EXPECT_EQ(first.desktop_call("show")["token"], "may take the focus");
    EXPECT_EQ(second.finish(), 0);

    HeadlessApp other{with_home(first.home())};  // another profile is another workspace
    EXPECT_EQ(status_of(other)["error"], nullptr);
}

TEST(Startup, WorksAfterTheAppWasKilled) {
    HeadlessApp first;
    status_of(first);
    first.kill();
    HeadlessApp second{with_home(first.home())};
    const Json ready{{"error", nullptr}, {"locked", false}, {"recoverable", true}, {"redirected", nullptr}};
    EXPECT_EQ(status_of(second), ready);
}

// A new key could decrypt nothing, and backup software could overwrite its copy of the lost key with it.
TEST(Startup, ReportsALostKeyWithoutReplacingIt) {
    HeadlessApp first;
    status_of(first);
    first.finish();
    const fs::path key = first.home() / ".config" / "tavrel" / "seal.key";
    const std::string bytes = base::read_file(key, 100);
    const Json lost{{"error", "Windows data protection failed; local data was not reset"},
                    {"locked", false},
                    {"recoverable", true},
                    {"redirected", nullptr}};
    fs::remove(key);
    {
        HeadlessApp without{with_home(first.home())};
        EXPECT_EQ(status_of(without), lost);
    }
    EXPECT_FALSE(fs::exists(key));
    base::write_file(key, std::string(bytes.size(), 'x'));
    {
        HeadlessApp with_another{with_home(first.home())};
        EXPECT_EQ(status_of(with_another), lost);
    }
    base::write_file(key, bytes);
    HeadlessApp again{with_home(first.home())};
    EXPECT_EQ(status_of(again)["error"], nullptr);
}

TEST(Startup, ReportsWhyTheLockIsUnavailable) {
    HeadlessApp home;  // only creates the home folder
    status_of(home);
    home.finish();
    const fs::path file = home.folder() / "workspace.instance.lock";
    const auto expect_lock_problem = [&](const char* kind) {
        HeadlessApp program{with_home(home.home())};
        const Json status = status_of(program);
        EXPECT_EQ(status["error"], "Workspace is already open or its lock is unavailable");
        EXPECT_EQ(status["locked"], true);
        EXPECT_EQ(program.call("startup_obstacle"), (Json{{"kind", kind}, {"folder", home.folder()}}));
        EXPECT_EQ(program.error_from("load_state"),
                  "state not managed for field `store` on command `load_state`");
    };
    {
        const auto lock = platform::FileLock::try_acquire(file);
        ASSERT_TRUE(lock);
        expect_lock_problem("open");
    }
    fs::remove(file);
    fs::create_directory(file);  // can't be opened as a file
    expect_lock_problem("other");
}

TEST(Startup, ReportsWhereTheKeyCannotBeSaved) {
    const TestFolder home;
    std::ofstream{home.path / ".config"} << "no folder";
    HeadlessApp program{with_home(home.path)};
    EXPECT_EQ(status_of(program)["error"],
              "Cannot keep the key to the data in " + (home.path / ".config/tavrel").string());
}

TEST(Startup, DoesNotWaitLongForAHangingApp) {
    HeadlessApp home;  // only creates the home folder
    status_of(home);
    home.finish();
    const auto lock = platform::FileLock::try_acquire(home.folder() / "workspace.instance.lock");
    ASSERT_TRUE(lock);
    std::promise<bool> never;
    const app::InstanceServer hanging{home.folder(),
                                      [&](const std::string&) { return never.get_future().get(); }};
    fs::last_write_time(home.folder() / "show.socket",
                        fs::file_time_type::clock::now() - std::chrono::hours{1});
    const auto begin = std::chrono::steady_clock::now();
    {
        HeadlessApp program{with_home(home.home())};
        EXPECT_EQ(status_of(program)["locked"], true);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds{19});
    never.set_value(false);
}

TEST(Startup, LoadsTheLocalStateOfADamagedWorkspace) {
    HeadlessApp first;
    first.call("save_entry", {{"key", "lang"}, {"value", "cs"}});
    status_of(first);
    first.finish();
    std::ofstream{first.folder() / "workspace.sqlite3"} << "not a database";

    HeadlessApp second{with_home(first.home())};
    const Json status = status_of(second);
    EXPECT_EQ(status["recoverable"], true);
    EXPECT_FALSE(base::text(status, "error").empty());
    EXPECT_EQ(second.call("load_state"), (Json{{"lang", "cs"}}));
}

TEST(Startup, RejectsInvalidProfileNames) {
    for (const std::string name :
         {"", "a_b", "a.b", "a b", "../x", "12345678901234567890123456789012345678901"}) {
        HeadlessApp program{
            {.home = {}, .environment = {{"QUARN_WORKSPACE_PROFILE", name}}, .arguments = {}}};
        EXPECT_EQ(program.finish(), 1) << name;
        EXPECT_EQ(program.errors(), "Invalid workspace profile name\n");
        EXPECT_FALSE(fs::exists(program.folder()));
    }
}

TEST(Startup, DetectsAnInheritedDataFolder) {
    const fs::path home = fs::temp_directory_path() / ("tavrel-snap-" + std::to_string(::getpid()));
    HeadlessApp snap{with_home(home, {{"XDG_DATA_HOME", home / "snap/editor/12/.local/share"}})};
    const Json status = status_of(snap);
    EXPECT_EQ(status["redirected"], "editor");
    EXPECT_EQ(status["error"], "Tavrel was started from another app and sees a separate copy of its data");
    EXPECT_EQ(status["locked"], false);
    snap.finish();
    fs::remove_all(home);
}

TEST(Startup, DetectsAPackagesCopyOfTheData) {
    // A link to the real data folder stands in for the package's copy of it.
    const fs::path home = fs::temp_directory_path() / ("tavrel-package-" + std::to_string(::getpid()));
    const fs::path copy = home / "data/Packages/Editor_x1/LocalCache/Local";
    fs::create_directories(copy);
    fs::create_directory_symlink(home / "data/com.quarnworkspace.desktop",
                                 copy / "com.quarnworkspace.desktop");
    HeadlessApp program{with_home(home, {{"LOCALAPPDATA", home / "data"}})};
    EXPECT_EQ(status_of(program)["redirected"], "Editor");
    EXPECT_TRUE(fs::is_empty(program.folder()));  // the probe file is removed, and no lock was taken
    program.finish();
    fs::remove_all(home);
}

TEST(Startup, SavesTheDurationsOfTheLastTenStarts) {
    TestWorkspace test;
    const auto db = test.lock();
    Json recent = Json::array({"something else"});
    for (int i = 1; i < 10; ++i)
        recent.push_back({{"ms", i}});
    store::save_record(*db, store::Table::settings,
                       {{"id", "startup-times"}, {"kind", "startup-times"}, {"recent", recent}});
    app::initialize_process();
    app::record_startup_duration(*db);
    app::record_startup_duration(*db);  // ignored: only the first call counts

    const Json times = store::load_record(*db, store::Table::settings, "startup-times")->at("recent");
    ASSERT_EQ(times.size(), 10u);
    EXPECT_EQ(times[0]["ms"], 1);
    EXPECT_EQ(times[9]["version"], platform::version);
    EXPECT_LT(times[9]["ms"], 60'000);
}

// Uses the program with its window: a second start must reach the first one before it needs a display.
TEST(Startup, ASecondStartNeedsNoDisplay) {
    const TestFolder home;
    platform::Child server{{.arguments = {"Xvfb", "-displayfd", "1", "-nolisten", "tcp"}}};
    platform::LineReader numbers{server.output(), 100};
    std::string_view display;
    ASSERT_EQ(numbers.next(display, std::chrono::minutes{1}), platform::LineReader::line);

    platform::Program program{.arguments = {platform::executable_path().parent_path() / "tavrel"}};
    program.environment = {{"HOME", home.path}, {"XDG_DATA_HOME", home.path}, {"PATH", "/usr/bin:/bin"}};
    platform::Program with_display = program;
    with_display.environment->emplace("DISPLAY", ":" + std::string{display});
    platform::Child first{with_display};
    while (!fs::exists(home.path / "com.quarnworkspace.desktop/show.socket") &&
           !first.wait_for(std::chrono::milliseconds{20})) {
    }
    const platform::Outcome second = platform::run_program(program);
    EXPECT_EQ(second.status, 0) << second.errors;
    EXPECT_TRUE(second.output.starts_with("Tavrel is open already.")) << second.output;

    first.stop();
    const platform::Outcome third = platform::run_program(program);  // the first one has ended
    EXPECT_EQ(third.status, 101);
    EXPECT_TRUE(third.errors.starts_with("Could not start Tavrel: ")) << third.errors;
}

}  // namespace
