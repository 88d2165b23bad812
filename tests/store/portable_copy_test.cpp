#include "store/health/portable_copy.h"

#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/time.h"
#include "failure_of.h"
#include "store/health/backup_preview.h"
#include "store/health/password_key.h"
#include "store/health/recovery.h"
#include "store/health/startup_check.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;

namespace {

constexpr const char* password = "correct horse 1";

// Runs the work as another user would, with a separate key. Returns the exit status.
int as_another_user(const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child == 0) {
        const TestFolder home;
        ::setenv("HOME", home.path.c_str(), 1);
        try {
            work();
        } catch (const std::exception& failure) {
            std::fprintf(stderr, "%s\n", failure.what());
            ::_exit(1);
        }
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return status;
}

TEST(PasswordKey, OpensWhatOthersHaveSealed) {
    std::string sealed;
    for (const int byte :
         {0x54, 0x56, 0x50, 0x31, 0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0a,
          0x0b, 0x81, 0x00, 0xd5, 0xc0, 0xed, 0xad, 0xfa, 0xed, 0x6f, 0x97, 0x47, 0x76, 0x62, 0xf3,
          0x12, 0xdd, 0x3f, 0xa2, 0x0a, 0x62, 0x68, 0x4f, 0x1c, 0x4b, 0x74, 0xed, 0xb9, 0xce})
        sealed += static_cast<char>(byte);
    const health::PasswordKey key{password, "0123456789abcdef"};
    EXPECT_EQ(key.open(sealed), R"({"id":"ada"})");
    EXPECT_EQ(key.open(key.seal("")), "");
    EXPECT_EQ(key.seal("").size(), 32);
    EXPECT_EQ(failure_of([&] { key.open("TVP1"); }), "The backup is damaged");
    sealed.back() ^= 1;
    EXPECT_EQ(failure_of([&] { key.open(sealed); }), "Wrong password, or the backup is damaged");
    EXPECT_EQ(failure_of([] {
                  health::PasswordKey{password, "short"};
              }),
              "The password key could not be made");
}

TEST(PortableCopy, OpensForAnotherUser) {
    TestWorkspace test;
    for (int i = 0; i < 600; ++i)
        save_record(*test.lock(), Table::agents, {{"id", std::to_string(i)}, {"name", "Ada"}});
    const TestFolder stick;
    const base::TestClock clock{1'741'305'600};  // 2025-03-07
    const fs::path file = health::export_copy(test.file(), password, stick.path, "1.2.3");
    EXPECT_EQ(file.filename(), "Tavrel-2025-03-07.tavrel-backup");
    EXPECT_EQ(health::export_copy(test.file(), password, stick.path, "1.2.3").filename(),
              "Tavrel-2025-03-07 (2).tavrel-backup");
    EXPECT_EQ(as_another_user([&] {
                  const TestFolder profile;
                  const std::string name = health::import_copy(profile.path, password, file);
                  const Json preview = health::validate_backup(profile.path / "backups" / name, name);
                  if (preview["counts"]["agents"] != 600) throw Failure{preview.dump()};
                  // Also works if the existing workspace can't be opened, because it has another key.
                  fs::copy_file(test.file(), profile.path / "workspace.sqlite3");
                  health::prepare_latest_backup(profile.path);
                  const auto workspace = health::open_workspace(profile.path);
                  if (find_ids(*workspace->lock(), Table::agents, {}).size() != 600) throw Failure{"lost"};
              }),
              0);
}

class UnfinishedExport : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(WhileCopiesLieOnAnUnpluggedDisk, UnfinishedExport, testing::Bool());

TEST_P(UnfinishedExport, IsRemovedFromTheTargetFolder) {
    TestWorkspace test;
    const TestFolder stick;
    if (GetParam()) fs::create_symlink(test.folder.path / "unplugged", test.folder.path / "backups");
    const pid_t child = ::fork();
    if (child == 0) {
        // Kills the process at the first byte of the archive, which is the first file in that folder.
        const int watch = ::inotify_init1(IN_CLOEXEC);
        ::inotify_add_watch(watch, stick.path.c_str(), IN_MODIFY);
        ::fcntl(watch, F_SETOWN, ::getpid());
        ::fcntl(watch, F_SETSIG, SIGKILL);
        ::fcntl(watch, F_SETFL, O_ASYNC);
        health::export_copy(test.file(), password, stick.path, "1");
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    ASSERT_EQ(base::entries_of(stick.path).size(), 1);
    EXPECT_EQ(base::entries_of(stick.path)[0].extension(), ".part");
    base::write_file(stick.path / "letter", "of the user");
    // Renames the notes about unfinished exports: they are named after the process, and a fork has the same
    // name as this process, which a new start of the app never has.
    for (const fs::path& file :
         base::entries_of(test.folder.path / (GetParam() ? "backups-here/unfinished" : "backups/unfinished")))
        fs::rename(file, fs::path{file}.replace_filename("earlier" + file.extension().string()));
    health::remove_unfinished_exports(test.folder.path);
    EXPECT_EQ(base::entries_of(stick.path), std::vector{stick.path / "letter"});
}

TEST(PortableCopy, IsRefusedWithItsReason) {
    TestWorkspace test;
    const TestFolder stick;
    const auto exporting = [&](const char* word, const fs::path& folder) {
        return failure_of([&] { health::export_copy(test.file(), word, folder, "1"); });
    };
    EXPECT_EQ(exporting("ééééééééé", stick.path), "Use a password of at least 10 characters");
    EXPECT_EQ(exporting(password, test.file()), "Choose an existing folder");
    EXPECT_TRUE(fs::is_empty(stick.path));

    const fs::path file = health::export_copy(test.file(), password, stick.path, "1");
    const auto importing = [&](const char* word, const fs::path& from) {
        return failure_of([&] { health::import_copy(test.folder.path, word, from); });
    };
    EXPECT_EQ(importing("wrong", file), "Wrong password");
    EXPECT_EQ(importing(password, test.file()), "This is not a Tavrel backup for another computer");
    EXPECT_EQ(importing(password, stick.path / "gone"), "The backup file cannot be read");
    EXPECT_TRUE(health::list_backups(test.folder.path).empty());
}

}  // namespace
