#include "app/start.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "app/headless.h"
#include "platform/file_lock.h"
#include "platform/folders.h"
#include "store/records.h"

namespace {

namespace fs = std::filesystem;

Headless::Settings in(const fs::path& home, platform::Environment environment = {}) {
    return {.home = home, .environment = std::move(environment), .arguments = {}};
}

Json status_of(Headless& program) {
    return program.call("startup_database_status");
}

TEST(Start, ASecondStartBringsTheFirstForward) {
    // A socket's address is far shorter than this folder.
    const std::string name(40, 'p');
    Headless first{{.home = {}, .environment = {{"QUARN_WORKSPACE_PROFILE", name}}, .arguments = {}}};
    EXPECT_EQ(status_of(first)["error"], nullptr);

    Headless second{in(first.home(), {{"QUARN_WORKSPACE_PROFILE", name}})};
    first.shown("show");
    EXPECT_EQ(second.end(), 0);

    Headless other{in(first.home())};  // another profile is another workspace
    EXPECT_EQ(status_of(other)["error"], nullptr);
}

TEST(Start, AKilledAppLeavesNothingInTheWay) {
    Headless first;
    status_of(first);
    first.kill();
    Headless second{in(first.home())};
    const Json ready{{"error", nullptr}, {"locked", false}, {"recoverable", true}, {"redirected", nullptr}};
    EXPECT_EQ(status_of(second), ready);
}

TEST(Start, ALockWithoutAWindowIsTold) {
    Headless home;  // only for its folder
    status_of(home);
    home.end();
    const auto lock = platform::FileLock::try_take(home.folder() / "workspace.instance.lock");
    ASSERT_TRUE(lock);
    Headless program{in(home.home())};
    const Json status = status_of(program);
    EXPECT_EQ(status["error"], "Workspace is already open or its lock is unavailable");
    EXPECT_EQ(status["locked"], true);
    EXPECT_EQ(program.refusal("load_state"), "state not managed for field `store` on command `load_state`");
}

TEST(Start, KeepsThePagesStateWhenTheWorkspaceIsDamaged) {
    Headless first;
    first.call("save_entry", {{"key", "lang"}, {"value", "cs"}});
    status_of(first);
    first.end();
    std::ofstream{first.folder() / "workspace.sqlite3"} << "not a database";

    Headless second{in(first.home())};
    const Json status = status_of(second);
    EXPECT_EQ(status["recoverable"], true);
    EXPECT_FALSE(base::text(status, "error").empty());
    EXPECT_EQ(second.call("load_state"), (Json{{"lang", "cs"}}));
}

TEST(Start, RefusesBadProfileNames) {
    for (const std::string name :
         {"", "a_b", "a.b", "a b", "../x", "12345678901234567890123456789012345678901"}) {
        Headless program{{.home = {}, .environment = {{"QUARN_WORKSPACE_PROFILE", name}}, .arguments = {}}};
        EXPECT_EQ(program.end(), 1) << name;
        EXPECT_EQ(program.errors(), "Invalid workspace profile name\n");
        EXPECT_FALSE(fs::exists(program.folder()));
    }
}

TEST(Start, NoticesThePrivateDataFolderOfAnotherApp) {
    const fs::path home = fs::temp_directory_path() / ("tavrel-snap-" + std::to_string(::getpid()));
    Headless snap{in(home, {{"XDG_DATA_HOME", home / "snap/editor/12/.local/share"}})};
    const Json status = status_of(snap);
    EXPECT_EQ(status["redirected"], "editor");
    EXPECT_EQ(status["error"], "Tavrel was started from another app and sees a separate copy of its data");
    EXPECT_EQ(status["locked"], false);
    snap.end();
    fs::remove_all(home);
}

TEST(Start, NoticesAPackageThatSharesItsFilesAway) {
    // The package's copy of the data folder is played by a link to the real one.
    const fs::path home = fs::temp_directory_path() / ("tavrel-package-" + std::to_string(::getpid()));
    const fs::path copy = home / "data/Packages/Editor_x1/LocalCache/Local";
    fs::create_directories(copy);
    fs::create_directory_symlink(home / "data/com.quarnworkspace.desktop",
                                 copy / "com.quarnworkspace.desktop");
    Headless program{in(home, {{"LOCALAPPDATA", home / "data"}})};
    EXPECT_EQ(status_of(program)["redirected"], "Editor");
    EXPECT_TRUE(fs::is_empty(program.folder()));  // the probe is gone, and no lock was taken
    program.end();
    fs::remove_all(home);
}

}  // namespace
