#include "store/health/copies.h"

#include <fstream>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/time.h"
#include "store/health/backup_reader.h"
#include "store/health/profile_files.h"
#include "store/health/restore.h"
#include "store/health/storage_space.h"
#include "store/local_state.h"
#include "store/records.h"
#include "store/session_files.h"
#include "store/settings.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;

namespace {

std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator{folder}) {
        if (entry.is_regular_file()) names.push_back(entry.path().filename().string().substr(0, 13));
    }
    std::ranges::sort(names);
    return names;
}

void write(const fs::path& file, std::size_t bytes, int days_ago = 0) {
    fs::create_directories(file.parent_path());
    std::ofstream{file} << std::string(bytes, 'x');
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::days{days_ago});
}

TEST(Copies, ContainTheWorkspaceAndThePreferences) {
    TestWorkspace test;
    LocalState{test.folder.path / "quarn-v1.sqlite3"}.save("lang", "de");
    save_record(*test.lock(), Table::agents, {{"id", "ada"}});
    auto db = test.lock();  // a restore holds the lock, too
    back_up_local_state(*db);
    const fs::path file = health::make_manual_copy(test.file());
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    Workspace copy{file};
    auto copied = copy.lock();
    EXPECT_TRUE(load_record(*copied, Table::agents, "ada"));
    const Record preferences = load_record(*copied, Table::settings, "local-preferences");
    ASSERT_TRUE(preferences);
    EXPECT_EQ((*preferences)["values"], (Json{{"lang", "de"}}));
}

TEST(Copies, KeepOnlyThreeForSafety) {
    TestWorkspace test;
    const fs::path backups = test.folder.path / "backups";
    for (const char* const name : {"10-a", "20-a", "30-a", "40-a", "50-a"})
        write(backups / ("workspace-" + std::string{name} + ".sqlite3"), 1);
    write(backups / "workspace-manual-5-a.sqlite3", 1);
    {
        const base::TestClock clock{60};
        health::make_safety_copy(test.file());
        EXPECT_THAT(names_in(backups),
                    testing::ElementsAre("workspace-40-", "workspace-50-", "workspace-60-", "workspace-man"));
    }
    write(backups / "workspace-10-a.sqlite3", 1);
    const base::TestClock clock{70};
    health::make_safety_copy(test.file(), {backups / "workspace-10-a.sqlite3"});
    EXPECT_THAT(names_in(backups),
                testing::ElementsAre("workspace-10-", "workspace-60-", "workspace-70-", "workspace-man"));

    const base::TestClock set_back{50};
    health::make_safety_copy(test.file());
    health::make_safety_copy(test.file());
    EXPECT_THAT(names_in(backups),
                testing::ElementsAre("workspace-70-", "workspace-71-", "workspace-72-", "workspace-man"));
}

TEST(Copies, KeepOneOfEachKindOfAVeryLargeWorkspace) {
    TestWorkspace test;
    const fs::path backups = test.folder.path / "backups";
    write(backups / "large-workspace-auto-1-a.sqlite3", 1);
    write(backups / "large-workspace-1-a.sqlite3", 1);
    save_record(*test.lock(), Table::agents, {{"id", "ada"}});
    const std::string copy = health::make_large_copy(test.file()).filename();
    EXPECT_FALSE(fs::exists(backups / "large-workspace-auto-1-a.sqlite3"));
    EXPECT_TRUE(fs::exists(backups / "large-workspace-1-a.sqlite3"));

    delete_record(*test.lock(), Table::agents, "ada");
    health::PreviewCache previews;
    const Json preview = previews.preview(test.folder.path, copy);
    EXPECT_EQ(preview["counts"]["agents"], 1);
    auto db = test.lock();
    health::restore_backup(*db, nullptr, previews, copy, base::text(preview, "token"));
    EXPECT_TRUE(load_record(*db, Table::agents, "ada"));
}

TEST(Copies, AreNamedBySize) {
    const TestFolder folder;
    const fs::path copy = folder.path / "copy";
    write(copy, 1);
    EXPECT_EQ(health::name_prefix_by_size(copy, "workspace-manual-"), "workspace-manual-");
    fs::resize_file(copy, health::max_backup_bytes + 1);
    EXPECT_EQ(health::name_prefix_by_size(copy, "workspace-manual-"), "large-workspace-manual-");
    EXPECT_EQ(health::name_prefix_by_size(copy, "large-workspace-auto-"), "large-workspace-auto-");
}

TEST(StorageSpace, FreesOnlyUnusedFiles) {
    const TestFolder profile;
    write(profile.path / "browser/idle/Default/gpucache/data", 100);
    write(profile.path / "browser/idle/1/2/3/4/5/Cache/data", 100);  // too deep to be found
    write(profile.path / "browser/busy/Cache/data", 100);
    write(profile.path / "backups/workspace-auto-1.zip", 10, 1);
    write(profile.path / "backups/workspace-auto-2.zip", 20, 2);
    write(profile.path / "backups/workspace-auto-3.zip", 40, 3);
    write(profile.path / "checkpoints/old/index", 1000, 31);
    write(profile.path / "checkpoints/recent/index", 1000, 29);
    fs::create_symlink(profile.path / "backups", profile.path / "link");
    const auto is_running = [](const fs::path& browser) { return browser.filename() == "busy"; };
    const Json nothing = {{"bytes", 0}, {"items", 0}};
    EXPECT_EQ(health::space_usage(profile.path, is_running),
              (Json{{"kinds",
                     {{"browserCaches", {{"bytes", 100}, {"items", 1}}},
                      {"oldBackups", {{"bytes", 40}, {"items", 1}}},
                      {"oldRestorePoints", {{"bytes", 1000}, {"items", 1}}}}},
                    {"freeable", 1140},
                    {"total", 2370}}));
    EXPECT_EQ(
        health::free_space(profile.path, is_running),
        (Json{
            {"freed", 1140},
            {"after",
             {{"kinds", {{"browserCaches", nothing}, {"oldBackups", nothing}, {"oldRestorePoints", nothing}}},
              {"freeable", 0},
              {"total", 1230}}}}));
}

TEST(StorageSpace, KeepsRestorePointsOfWorkCopies) {
    const TestFolder profile;
    const fs::path copy = profile.path / "sandboxes/run";
    fs::create_directories(copy);
    write(profile.path / "checkpoints/old/index", 1000, 31);
    std::ofstream{profile.path / "checkpoints/old/work-copies"} << copy.string() << "\n";
    const auto items = [&] {
        const auto never = [](const fs::path&) { return false; };
        return health::space_usage(profile.path, never)["kinds"]["oldRestorePoints"]["items"];
    };
    EXPECT_EQ(items(), 0);
    fs::remove(copy);
    EXPECT_EQ(items(), 1);
}

TEST(SessionFiles, AreFoundByTheirNames) {
    const std::string id = "0196c0de-0000-4000-8000-000000000001";
    struct {
        std::string name;
        SessionKind kind;
        bool is_found;
    } const cases[] = {
        {id + ".jsonl", SessionKind::other, true},
        {id + ".jsonl.sealed", SessionKind::other, true},
        {id, SessionKind::other, true},
        {id + ".json", SessionKind::other, false},
        {"rollout-2026-" + id + ".jsonl", SessionKind::other, false},
        {"rollout-2026-" + id + ".jsonl", SessionKind::codex, true},
        {id + ".jsonl", SessionKind::codex, false},
    };
    for (const auto& [name, kind, is_found] : cases)
        EXPECT_EQ(is_file_of_session(name, id, kind), is_found) << name;
    EXPECT_EQ(session_id_in_name("rollout-" + id + ".jsonl"), id);
    EXPECT_FALSE(session_id_in_name(id + ".jsonl"));

    const TestFolder folder;
    write(folder.path / "a.jsonl.sealed", 1);
    const auto now = static_cast<std::int64_t>(std::time(nullptr));
    EXPECT_FALSE(is_stale_session_file(folder.path / "a.jsonl.sealed", now + 10'000));
    EXPECT_TRUE(is_stale_session_file(folder.path / "a.jsonl.sealed", now + 10'802));
    EXPECT_EQ(folder_of_session_file("/x/a.jsonl.sealed"), "/x/a");
}

}  // namespace
