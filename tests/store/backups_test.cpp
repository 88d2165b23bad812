#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

#include "base/files.h"
#include "base/time.h"
#include "failure_of.h"
#include "store/health/automatic_backups.h"
#include "store/health/backup_reader.h"
#include "store/health/profile_files.h"
#include "store/health/restore.h"
#include "store/health/storage_space.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;

namespace {

void write_old(const fs::path& file, std::int64_t seconds_ago) {
    fs::create_directories(file.parent_path());
    std::ofstream{file} << "x";
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::seconds{seconds_ago});
}

struct Backups : testing::Test {
    std::vector<std::string> names() const {
        std::vector<std::string> found;
        for (const auto& entry : fs::directory_iterator{folder}) {
            const bool is_copy = entry.is_regular_file() && entry.path().extension() != ".files";
            if (is_copy) found.push_back(entry.path().filename());
        }
        std::ranges::sort(found);
        return found;
    }
    void save(const char* id) { save_record(*test.lock(), Table::agents, {{"id", id}}); }
    std::string newest() const { return health::list_backups(test.folder.path)[0]["filename"]; }
    Json preview(const std::string& name) { return previews.preview(test.folder.path, name); }
    Json restore(const std::string& name, const std::string& token) {
        return health::restore_backup(*test.lock(), &state, previews, name, token);
    }

    TestWorkspace test;
    fs::path folder = test.folder.path / "backups";
    LocalState state{test.folder.path / "quarn-v1.sqlite3"};
    health::PreviewCache previews;
};

TEST_F(Backups, AreMadeWhenTheyAreDue) {
    save("ada");
    const Json made = health::make_due_backup(*test.workspace);
    EXPECT_EQ(made["nextAt"].get<std::int64_t>() - made["lastAt"].get<std::int64_t>(), 12 * 3600);
    EXPECT_THAT(names(),
                testing::ElementsAre(testing::MatchesRegex("workspace-auto-[0-9]+-[0-9a-f-]{36}\\.zip")));
    EXPECT_EQ(made["bytes"], fs::file_size(folder / newest()));
    EXPECT_FALSE(health::make_due_backup(*test.workspace).contains("bytes"));
    {
        const health::BackupReader backup{folder / newest()};
        EXPECT_TRUE(load_record(*backup, Table::agents, "ada"));
    }
    fs::last_write_time(folder / newest(), fs::file_time_type::clock::now() - std::chrono::hours{12});
    EXPECT_TRUE(health::make_due_backup(*test.workspace).contains("bytes"));
    fs::last_write_time(folder / newest(), fs::file_time_type::clock::now() + std::chrono::hours{9000});
    EXPECT_TRUE(health::make_due_backup(*test.workspace).contains("bytes"))
        << "a backup dated in the future doesn't count";
    save_record(*test.lock(), Table::settings,
                {{"id", "automatic-backups"}, {"enabled", false}, {"intervalHours", 12}, {"keep", 6}});
    EXPECT_EQ(health::make_due_backup(*test.workspace), (Json{{"status", "disabled"}}));
}

TEST_F(Backups, ReplaceTheOldestOnes) {
    save_record(*test.lock(), Table::settings,
                {{"id", "automatic-backups"}, {"enabled", true}, {"intervalHours", 1}, {"keep", 3}});
    constexpr std::int64_t hour = 3600;
    for (const int age : {2, 3, 4, 5})
        write_old(folder / ("workspace-auto-" + std::to_string(age) + ".zip"), age * hour);
    write_old(folder / "workspace-9-safe.sqlite3", 9 * hour);
    write_old(folder / ".tmpabcdef", hour);
    write_old(folder / ".tmpothers", hour);
    base::write_file(folder / ".unfinished", ".tmpabcdef\n");
    health::make_due_backup(*test.workspace);
    EXPECT_THAT(names(), testing::ElementsAre(".tmpothers", "workspace-9-safe.sqlite3",
                                              testing::StartsWith("workspace-auto-1"), "workspace-auto-2.zip",
                                              "workspace-auto-3.zip"));
}

TEST_F(Backups, AreDeletedByAgeExceptTheLastIntactOne) {
    save_record(*test.lock(), Table::settings,
                {{"id", "automatic-backups"}, {"enabled", true}, {"intervalHours", 1}, {"keep", 3}});
    save("ada");
    std::string last_whole;
    std::vector<std::string> expected;
    for (int hours = 9; hours > 0; --hours) {
        if (hours == 5) test.lock()->run("UPDATE agents SET payload=zeroblob(100)");
        health::make_due_backup(*test.workspace);
        expected.push_back(newest());
        if (hours > 5) last_whole = newest();
        fs::last_write_time(folder / newest(), fs::file_time_type::clock::now() - std::chrono::hours{hours});
    }
    expected.erase(expected.begin(), expected.end() - 3);
    expected.push_back(last_whole);
    EXPECT_THAT(names(), testing::UnorderedElementsAreArray(expected));

    health::free_space(test.folder.path, [](const fs::path&) { return false; });
    expected.erase(expected.begin());
    EXPECT_THAT(names(), testing::UnorderedElementsAreArray(expected));
}

TEST(BackupPolicy, IsValidatedWhenRead) {
    const std::pair<Json, std::string> cases[] = {
        {nullptr, "[true,12,6]"},
        {{{"enabled", false}, {"intervalHours", 168u}, {"keep", 100u}, {"id", "x"}}, "[false,168,100]"},
        {{true, 24u, 3u}, "[true,24,3]"},
        {{true, 24u}, "Invalid backup settings"},
        {{{"enabled", true}, {"intervalHours", 12u}}, "Invalid backup settings"},
        {{{"enabled", true}, {"intervalHours", 12.0}, {"keep", 1u}}, "Invalid backup settings"},
        {{{"enabled", true}, {"intervalHours", 0u}, {"keep", -1}}, "Invalid backup settings"},
        {{{"enabled", true}, {"intervalHours", 169u}, {"keep", 1u}}, "Choose 1–168 hours and 1–100 copies"},
        {{{"enabled", true}, {"intervalHours", 1u}, {"keep", 0u}}, "Choose 1–168 hours and 1–100 copies"},
    };
    for (const auto& [stored, expected] : cases) {
        EXPECT_EQ(failure_of([&, value = &stored] {
                      const health::BackupPolicy policy = health::read_backup_policy(*value);
                      throw Failure{Json{policy.enabled, policy.interval_hours, policy.keep}.dump()};
                  }),
                  expected);
    }
}

TEST_F(Backups, RestoreTheWholeWorkspace) {
    state.save("lang", "de");
    save("then");
    save_record(*test.lock(), Table::accounts, {{"id", "account"}, {"status", "connected"}, {"name", "Ada"}});
    save_record(
        *test.lock(), Table::tasks,
        {{"id", "task"}, {"status", "running"}, {"finalOutput", "I begin"}, {"changesUnknown", true}});
    save_record(*test.lock(), Table::attachments, {{"id", "post"}, {"kind", "post"}, {"status", "approved"}});
    save_record(*test.lock(), Table::attachments,
                {{"id", "image"}, {"kind", "image"}, {"status", "approved"}});
    const auto save_post = [&](const char* id, Json post) {
        post.update({{"id", id}, {"kind", "post"}});
        save_record(*test.lock(), Table::attachments, post);
    };
    for (const char* const id : {"bread", "cake", "rolls", "pie"})
        save_post(id, {{"status", "draft"}});
    health::make_due_backup(*test.workspace);
    save_post("bread", {{"status", "sent"}});
    save_post("cake", {{"status", "sending"}});
    save_post("rolls", {{"status", "failed"}, {"mayBeOut", true}});
    save_post("pie", {{"status", "approved"}});
    const std::string name = newest();
    save("now");
    state.save("lang", "cs");
    // Makes sure that the index of records exists.
    find_ids(*test.lock(), Table::tasks, {.statuses = {"running"}});

    const Json seen = preview(name);
    EXPECT_EQ(seen["counts"]["agents"], 1);
    EXPECT_EQ(preview(name), seen);
    EXPECT_EQ(failure_of([&] { restore(name, "another"); }),
              "Backup changed after preview. Preview it again before restoring.");
    const Json report = restore(name, seen["token"]);
    EXPECT_EQ(report["preferencesRestored"], 1);
    EXPECT_EQ(state.load().at("lang"), "de");

    EXPECT_EQ(find_ids(*test.lock(), Table::agents, {}), std::vector<std::string>{"then"});
    EXPECT_EQ(find_ids(*test.lock(), Table::tasks, {.statuses = {"interrupted"}}).size(), 1);
    const Record account = load_record(*test.lock(), Table::accounts, "account");
    EXPECT_EQ((*account)["status"], "not-configured");
    EXPECT_EQ((*account)["name"], "Ada");
    EXPECT_EQ((*load_record(*test.lock(), Table::attachments, "post"))["status"], "draft");
    EXPECT_EQ((*load_record(*test.lock(), Table::attachments, "image"))["status"], "approved");
    EXPECT_EQ((*load_record(*test.lock(), Table::tasks, "task"))["partialOutput"], "I begin");
    EXPECT_FALSE(load_record(*test.lock(), Table::tasks, "task")->contains("changesUnknown"))
        << "changes found after the restore may be the user's";
    for (const auto& [id, status, may_be_out] : {std::tuple{"bread", "sent", false},
                                                 {"cake", "draft", true},
                                                 {"rolls", "failed", true},
                                                 {"pie", "draft", false}}) {
        const Record post = load_record(*test.lock(), Table::attachments, id);
        EXPECT_EQ((*post)["status"], status) << id;
        EXPECT_EQ(base::flag(*post, "mayBeOut"), may_be_out) << id;
    }
    save("later");

    const std::string safety = fs::path{report["safetyBackup"].get<std::string>()}.filename();
    restore(safety, preview(safety)["token"]);
    EXPECT_EQ(find_ids(*test.lock(), Table::agents, {}), (std::vector<std::string>{"then", "now"}));
}

TEST_F(Backups, WaitForAProcessThatBrieflyInheritedTheFile) {
    health::make_due_backup(*test.workspace);
    base::Descriptor inherited{::open((folder / newest()).c_str(), O_WRONLY | O_CLOEXEC)};
    const std::jthread starting{[&] {
        std::this_thread::sleep_for(std::chrono::milliseconds{20});
        inherited.reset();
    }};
    EXPECT_TRUE(preview(newest()).contains("token"));
}

TEST_F(Backups, AreRefusedWhenTheyCannotBeRestored) {
    save("ada");
    health::make_due_backup(*test.workspace);
    const std::string intact = newest();
    const auto refusal = [&](const std::string& name) { return failure_of([&] { preview(name); }); };
    EXPECT_EQ(refusal("../workspace.sqlite3"), "Choose a backup created by this workspace");
    EXPECT_EQ(refusal("workspace-gone.zip"), "Backup no longer exists");
    fs::create_symlink(test.file(), folder / "workspace-link.sqlite3");
    EXPECT_EQ(refusal("workspace-link.sqlite3"), "Backup must stay inside this workspace");
    std::ofstream{folder / "workspace-noise.zip"} << "noise";
    EXPECT_EQ(refusal("workspace-noise.zip"), "Invalid backup archive");
    {
        const std::ofstream writer{folder / intact, std::ios::app};
        EXPECT_EQ(refusal(intact), "Cannot read backup while it is being changed");
    }

    const std::pair<const char*, std::string> changes[] = {
        {"PRAGMA user_version=2", "Unsupported backup version; current data was not changed"},
        {"DROP TABLE staged", "Backup schema is incomplete"},
        {"CREATE TRIGGER t AFTER INSERT ON agents BEGIN DELETE FROM tasks; END",
         "Backup schema is unsupported"},
        {"INSERT INTO messages VALUES('m','nowhere',0,(SELECT payload FROM agents))",
         "Backup has broken record links"},
        {"UPDATE agents SET payload=x'00'",
         "Backup cannot be decrypted by this Windows user; current data was not changed"},
        {"PRAGMA journal_mode=WAL", ""},
    };
    for (const auto& [sql, sentence] : changes) {
        const fs::path copy = folder / "workspace-changed.sqlite3";
        fs::remove(copy);
        copy_workspace(test.file(), copy);
        Connection{copy, Connection::read_write}.run_script(sql);
        EXPECT_EQ(refusal("workspace-changed.sqlite3"), sentence) << sql;
        EXPECT_EQ(refusal("workspace-changed.sqlite3"), sentence) << sql;
    }
    std::ofstream{folder / "workspace-changed.sqlite3-journal"};
    EXPECT_EQ(refusal("workspace-changed.sqlite3"),
              "Backup has SQLite sidecar files; choose a standalone backup");
}

}  // namespace
