// Kills the process at a random moment of a copy, repair, restore, import or export, as a power cut could.
// Afterwards either the old or the new state must be there. Use --gtest_repeat to try more moments.
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

#include "failure_of.h"
#include "store/health/automatic_backups.h"
#include "store/health/portable_copy.h"
#include "store/health/profile_files.h"
#include "store/health/recovery.h"
#include "store/health/repair.h"
#include "store/health/restore.h"
#include "store/health/startup_check.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;
using testing::AnyOf;

namespace {

constexpr const char* password = "correct horse";

pid_t start(const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child != 0) return child;
    try {
        work();
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
    }
    ::_exit(0);
}

// Kills the work at a random moment between its beginning and its end.
void run_and_kill(
    const std::function<void()>& work, const std::function<void()>& prepare = [] {}) {
    prepare();
    const auto begin = std::chrono::steady_clock::now();
    ::waitpid(start(work), nullptr, 0);
    const std::chrono::duration<double> whole = std::chrono::steady_clock::now() - begin;
    static std::mt19937 random{std::random_device{}()};
    const double part = std::uniform_real_distribution{0.0, 1.0}(random);
    prepare();
    const pid_t child = start(work);
    std::this_thread::sleep_for(whole * part);
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
}

struct KilledProcess : testing::Test {
    KilledProcess() {
        const auto db = test.lock();
        Savepoint savepoint{*db, "add"};
        for (int i = 0; i < 3000; ++i)
            save_record(*db, Table::memory, {{"id", std::to_string(i)}, {"text", std::string(900, 'x')}});
        savepoint.release();
    }
    void save(const char* agent) { save_record(*test.lock(), Table::agents, {{"id", agent}}); }
    void close() { test.workspace.reset(); }
    // Returns the agents and the number of notes that a start finds, or the error message.
    std::string restart() const {
        return failure_of([&] {
            const auto workspace = health::open_workspace(profile);
            std::string found;
            for (const std::string& id : find_ids(*workspace->lock(), Table::agents, {}))
                found += id;
            const std::size_t notes = find_ids(*workspace->lock(), Table::memory, {}).size();
            throw Failure{found + ' ' + std::to_string(notes)};
        });
    }
    void check_copies() const {
        for (const Json& backup : health::list_backups(profile)) {
            const std::string name = backup["filename"];
            EXPECT_EQ(failure_of([&] { health::validate_backup(profile / "backups" / name, name); }), "")
                << name;
        }
    }

    TestWorkspace test;
    fs::path profile = test.folder.path;
};

TEST_F(KilledProcess, LeavesCompleteBackups) {
    save("ada");
    close();
    run_and_kill(
        [&] {
            Workspace workspace{test.file()};
            health::make_due_backup(workspace);
        },
        [&] { fs::remove_all(profile / "backups"); });
    check_copies();
    EXPECT_EQ(restart(), "ada 3000");
}

TEST_F(KilledProcess, LeavesTheRestoredOrThePreviousState) {
    save("then,");
    health::make_due_backup(*test.workspace);
    run_and_kill(
        [&] {
            Workspace workspace{test.file()};
            health::PreviewCache previews;
            const auto db = workspace.lock();
            const std::string name = health::automatic_backups(profile / "backups").front().path.filename();
            health::restore_backup(*db, nullptr, previews, name,
                                   previews.preview(profile, name)["token"].get<std::string>());
        },
        [&] {
            test.reopen();
            save("now");
            close();
        });
    check_copies();
    EXPECT_THAT(restart(), AnyOf("then, 3000", "then,now 3000"));
}

TEST_F(KilledProcess, LeavesTheDamagedOrTheRepairedWorkspace) {
    save("ada");
    health::make_due_backup(*test.workspace);
    close();
    std::fstream{test.file(), std::ios::in | std::ios::out | std::ios::binary}.seekp(
        static_cast<std::streamoff>(fs::file_size(test.file()) / 2))
        << std::string(40'000, '\x5a');
    const std::string damaged = restart();
    const fs::path kept = profile / "kept";
    fs::copy_file(test.file(), kept);
    run_and_kill(
        [&] {
            health::repair_workspace(profile, health::OnUnreadable::skip);
            health::open_workspace(profile);  // installs the repaired file, which can be cut off, too
        },
        [&] {
            for (const char* const left : {"-wal", "-shm"})
                fs::remove(test.file().native() + left);
            fs::copy_file(kept, test.file(), fs::copy_options::overwrite_existing);
        });
    const std::string found = restart();
    EXPECT_THAT(found, AnyOf(damaged, "ada 3000"));
    if (found != damaged) return;
    health::repair_workspace(profile, health::OnUnreadable::skip);
    EXPECT_EQ(restart(), "ada 3000");
}

TEST_F(KilledProcess, LeavesCompletePortableCopies) {
    save("ada");
    close();
    const TestFolder stick;
    run_and_kill([&] { health::export_copy(test.file(), password, stick.path, "1"); });
    run_and_kill([&] {
        for (const auto& entry : fs::directory_iterator{stick.path}) {
            if (entry.path().extension() == ".tavrel-backup")
                health::import_copy(profile, password, entry.path());
        }
    });
    EXPECT_FALSE(health::list_backups(profile).empty());
    check_copies();
}

}  // namespace
