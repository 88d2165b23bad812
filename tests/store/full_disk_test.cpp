#include <gmock/gmock.h>

#include "../small_disk.h"
#include "../wait_until.h"
#include "base/ids.h"
#include "failure_of.h"
#include "restore_points/restore_points.h"
#include "store/disk_space.h"
#include "store/health/portable_copy.h"
#include "store/health/recovery.h"
#include "store/imports/imports.h"
#include "store/imports/steps.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

constexpr std::size_t megabyte = 1 << 20;

class FullDisk : public testing::Test {
  protected:
    void SetUp() override {
        if (!disk) GTEST_SKIP() << "needs to mount a disk";
        test = std::make_unique<TestWorkspace>();
    }
    void stage(int number) {
        const std::string id = std::to_string(number);
        stage_conversation(
            *test->workspace, "job",
            {.id = id,
             .source_id = id,
             .provider = "openai",
             .account_id = "account",
             .title = id,
             .messages = {{.id = "m" + id, .role = "user", .text = std::string(megabyte, 'x')}}});
    }
    int staged() { return staged_samples(*test->lock(), "job", 0)["total"]; }
    void save_something() {
        save_record(*test->lock(), Table::agents, {{"id", "ada"}, {"picture", std::string(megabyte, 'x')}});
    }

    const SmallDisk disk;
    std::unique_ptr<TestWorkspace> test;
};

TEST_F(FullDisk, IsFreedAfterAFailedRestorePoint) {
    const TestFolder project;
    for (int i = 0; i < 60; ++i)
        base::write_file(project.path / std::to_string(i), base::random_bytes(450'000));
    const std::uintmax_t before = disk.free();
    EXPECT_THAT(failure_of([&] {
                    restore_points::create_restore_point(test->folder.path, project.path, "Before a run");
                }),
                testing::HasSubstr("Out of diskspace"));
    EXPECT_GT(disk.free() + megabyte, before);
}

TEST_F(FullDisk, StopsAnImportWhileItCanStillBeUndone) {
    int count = 0;
    EXPECT_EQ(failure_of([&] {
                  for (;; ++count)
                      stage(count);
              }),
              disk_full_failure);
    EXPECT_GT(count, 10);
    save_something();
    test->reopen();  // as after a kill
    wait_until([&] { return staged() == 0; }, "the end of the import");
    save_something();
    const auto is_small = [&] {
        shrink_workspace(*test->workspace);  // no effect while other connections use the pages
        return !test->lock()->query("SELECT 1 FROM pragma_freelist_count() WHERE freelist_count>0").next();
    };
    wait_until(is_small, "the room");
    test->reopen();
    EXPECT_GT(disk.free(), 44 * megabyte);
}

// While another connection reads, earlier data is in the database file and later data in the log. The log
// must have room to delete both.
TEST_F(FullDisk, IsNotFilledByAnImportWhileSomebodyReads) {
    constexpr int before = 10;
    for (int i = 0; i < before; ++i)
        stage(i);
    test->lock()->run_script("PRAGMA wal_checkpoint(TRUNCATE)");
    Connection reader{test->file(), Connection::read_only};
    reader.run_script("BEGIN");
    reader.query("SELECT count(*) FROM staged").next();
    EXPECT_EQ(failure_of([&] {
                  for (int i = before;; ++i)
                      stage(i);
              }),
              disk_full_failure);
    delete_staged(*test->workspace, "job");
    EXPECT_EQ(staged(), 0);
    save_something();
    reader.run_script("COMMIT");
    save_something();
}

// Staged data is written a second time when the user confirms the import, and again when it is deleted.
TEST_F(FullDisk, IsNotFilledByAnImportOfLongChats) {
    const std::atomic<bool> is_cancelled = false;
    const auto import = [&] {
        for (int i = 0; i < 20; ++i) {
            const std::string id = std::to_string(i);
            ImportedConversation chat{
                .id = id, .source_id = id, .provider = "openai", .account_id = "account", .title = id};
            for (int message = 0; message < 9; ++message)
                chat.messages.push_back({.id = id + '/' + std::to_string(message),
                                         .role = "user",
                                         .text = std::string(megabyte / 6, 'x')});
            stage_conversation(*test->workspace, "job", chat);
        }
        commit_import(*test->workspace, "job", "", is_cancelled);
    };
    EXPECT_EQ(failure_of(import), disk_full_failure);
    EXPECT_GT(disk.free(), 10 * megabyte);
    delete_staged(*test->workspace, "job");
    EXPECT_EQ(staged(), 0);
    save_something();
}

TEST_F(FullDisk, DelaysTheRemovalOfAnImport) {
    for (int i = 0; i < 10; ++i)
        stage(i);
    const auto film = disk.fill();
    delete_staged(*test->workspace, "job");
    EXPECT_GT(staged(), 0);
    std::filesystem::remove(film);
    shrink_workspace(*test->workspace);
    EXPECT_EQ(staged(), 0);
    save_something();
}

TEST_F(FullDisk, IsNotFilledByAPortableCopy) {
    for (int i = 0; i < 12; ++i)
        save_record(*test->lock(), Table::agents,
                    {{"id", std::to_string(i)}, {"picture", base::base64(base::random_bytes(megabyte))}});
    test->reopen();
    const std::uintmax_t before = disk.free();
    const TestFolder folder;
    constexpr const char* too_little = "There is too little room on the disk for a copy of the workspace";
    EXPECT_EQ(failure_of([&] { health::export_copy(test->file(), "a long password", folder.path, "1"); }),
              too_little);
    EXPECT_GT(disk.free() + megabyte, before);
}

// A repair or an older copy wouldn't help.
TEST_F(FullDisk, IsReportedIfAStartCannotMarkInterruptedWork) {
    save_record(*test->lock(), Table::tasks, {{"id", "run"}, {"status", "running"}});
    const auto film = disk.fill();
    EXPECT_EQ(failure_of([&] { test->reopen(); }), database_failure);
    EXPECT_EQ(health::examine_workspace(test->folder.path)["cause"], "full");
    std::filesystem::remove(film);
    test->reopen();
    EXPECT_EQ((*load_record(*test->lock(), Table::tasks, "run"))["status"], "interrupted");
}

}  // namespace
