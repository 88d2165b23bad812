// Restoring a copy: interrupted at any point, with copies in other places, on a full disk, and repeatedly.
#include "store/health/restore.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include "failure_of.h"
#include "store/health/automatic_backups.h"
#include "store/health/copies.h"
#include "store/health/local_state_repair.h"
#include "store/health/profile_files.h"
#include "store/health/recovery.h"
#include "store/health/repair.h"
#include "store/health/startup_check.h"
#include "store/health/unchanged_copy.h"
#include "store/records.h"
#include "store/settings.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;
using testing::AnyOf;

namespace {

struct WorkspaceRestore : testing::Test {
    void save(const char* agent) { save_record(*test.lock(), Table::agents, {{"id", agent}}); }
    void connect(const char* status) {
        save_record(*test.lock(), Table::accounts, {{"id", "account"}, {"status", status}});
    }
    std::string newest() const { return health::list_backups(profile)[0]["filename"]; }
    void restore(Workspace& workspace, const std::string& name) const {
        health::PreviewCache previews;
        const Json preview = previews.preview(profile, name);
        health::restore_backup(*workspace.lock(), nullptr, previews, name,
                               preview["token"].get<std::string>());
    }
    // Returns the agents that a start finds and the status of the account, or the error message.
    std::string start() const {
        return failure_of([&] {
            const auto workspace = health::open_workspace(profile);
            std::string found;
            for (const std::string& id : find_ids(*workspace->lock(), Table::agents, {}))
                found += id + ' ';
            const Record account = load_record(*workspace->lock(), Table::accounts, "account");
            throw Failure{found + std::string{account ? base::text(*account, "status") : ""}};
        });
    }

    TestWorkspace test;
    fs::path profile = test.folder.path;
};

// Replaces SQLite's write function. Kills the process when no writes are left.
int writes_left = 0;
ssize_t (*write_to_file)(int, const void*, std::size_t, off_t);

ssize_t write_or_die(int file, const void* bytes, std::size_t count, off_t offset) {
    if (--writes_left < 0) ::raise(SIGKILL);
    return write_to_file(file, bytes, count, offset);
}

// Runs the work in a process that is killed after this many writes. Returns whether it was done before.
bool completes_within_writes(int writes, const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child == 0) {
        writes_left = writes;
        sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
        for (const char* const name : {"pwrite", "pwrite64"}) {
            const sqlite3_syscall_ptr found = vfs->xGetSystemCall(vfs, name);
            if (!found) continue;
            write_to_file = reinterpret_cast<decltype(write_to_file)>(found);
            vfs->xSetSystemCall(vfs, name, reinterpret_cast<sqlite3_syscall_ptr>(&write_or_die));
        }
        ::_exit(failure_of(work).empty() ? 0 : 1);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 0);
    return WIFEXITED(status);
}

// Kills the work again and again, each time `interval` writes later and with the profile as it was before.
// Calls `check` after each kill.
void kill_at_every_write(const fs::path& profile, int interval, const std::function<void()>& work,
                         const std::function<void()>& check) {
    const TestFolder before;
    fs::copy(profile, before.path, fs::copy_options::recursive);
    static std::mt19937 random{std::random_device{}()};
    int writes = std::uniform_int_distribution{0, interval - 1}(random);
    for (bool is_done = false; !is_done; writes += interval) {
        SCOPED_TRACE(std::to_string(writes) + " writes");
        for (const auto& entry : fs::directory_iterator{profile})
            fs::remove_all(entry);
        fs::copy(before.path, profile, fs::copy_options::recursive);
        is_done = completes_within_writes(writes, work);
        check();
    }
    EXPECT_GT(writes, 5 * interval);
}

TEST_F(WorkspaceRestore, IsAtomicWhenKilled) {
    save("then");
    connect("connected");
    const fs::path copy = health::make_manual_copy(test.file());
    save("today");
    test.workspace.reset();
    kill_at_every_write(
        profile, 15,
        [&] {
            Workspace workspace{test.file()};
            restore(workspace, copy.filename());
        },
        [&] { EXPECT_THAT(start(), AnyOf("then today connected", "then not-configured")); });
}

TEST_F(WorkspaceRestore, CanBeKilledDuringTheNextStart) {
    save("then");
    connect("connected");
    health::make_manual_copy(test.file());
    test.workspace.reset();
    health::prepare_latest_backup(profile);
    kill_at_every_write(
        profile, 1, [&] { health::open_workspace(profile); },
        [&] { EXPECT_EQ(start(), "then not-configured"); });
}

TEST_F(WorkspaceRestore, SavesCurrentPreferencesInTheSafetyCopy) {
    const std::string copy = health::make_manual_copy(test.file()).filename();
    LocalState{profile / "quarn-v1.sqlite3"}.save("lang", "de");
    restore(*test.workspace, copy);
    Connection today{health::numbered_copies(profile / "backups").at(0).path, Connection::read_only};
    const Record preferences = load_record(today, Table::settings, "local-preferences");
    ASSERT_TRUE(preferences);
    EXPECT_EQ((*preferences)["values"], (Json{{"lang", "de"}}));
}

TEST_F(WorkspaceRestore, KeepsTheCurrentStateAcrossRepeatedRestores) {
    std::vector<std::string> names;
    for (const char* const agent : {"monday", "tuesday", "wednesday", "thursday", "friday"}) {
        save(agent);
        names.push_back(health::make_manual_copy(test.file()).filename());
    }
    save("today");
    for (const std::string& name : names) {
        test.reopen();
        // Records that every start writes, or that are written when a page is only viewed.
        save_record(*test.lock(), Table::attachments, {{"id", "promotion-media-runtime-host"}});
        for (const char* const row : {"local-time", "files-folders", "migration:of-a-later-version"})
            save_record(*test.lock(), Table::settings, {{"id", row}});
        restore(*test.workspace, name);
    }
    save("written in friday's copy");
    restore(*test.workspace, names[0]);
    restore(*test.workspace, names[1]);
    std::string kept;
    for (const health::FoundFile& copy : health::numbered_copies(profile / "backups")) {
        Connection db{copy.path, Connection::read_only};
        for (const char* const agent : {"today", "written in friday's copy"}) {
            if (load_record(db, Table::agents, agent)) kept += agent + std::string{"; "};
        }
    }
    EXPECT_EQ(health::numbered_copies(profile / "backups").size(), 3);
    EXPECT_THAT(kept, AnyOf("today; written in friday's copy; ", "written in friday's copy; today; "));
}

TEST_F(WorkspaceRestore, RestoresNoAccessOfRemovedPhones) {
    const auto pair_phone = [&](const char* phone) {
        save_record(*test.lock(), Table::settings, {{"id", "mobile-devices"}, {"devices", {phone}}});
    };
    const auto paired_phones = [&] {
        const Record row = load_record(*test.lock(), Table::settings, "mobile-devices");
        return row ? (*row)["devices"] : Json();
    };
    pair_phone("lost");
    const std::string copy = health::make_manual_copy(test.file()).filename();
    pair_phone("mine");
    restore(*test.workspace, copy);
    EXPECT_EQ(paired_phones(), Json{"mine"});
    EXPECT_TRUE(health::is_unchanged_copy(*test.lock()));

    test.workspace.reset();
    health::prepare_latest_backup(profile, copy);
    start();
    test.reopen();
    EXPECT_EQ(paired_phones(), Json{"mine"});

    test.workspace.reset();
    std::ofstream{test.file()} << "noise";
    health::prepare_latest_backup(profile, copy);
    start();
    test.reopen();
    EXPECT_EQ(paired_phones(), Json());
}

TEST_F(WorkspaceRestore, WorksWithCopiesOnAnotherDisk) {
    std::string pattern = "/dev/shm/tavrel-test-XXXXXX";
    if (!::mkdtemp(pattern.data())) GTEST_SKIP() << "needs a second disk";
    struct Disk {
        ~Disk() { fs::remove_all(path); }
        fs::path path;
    } const disk{pattern};
    fs::create_directory_symlink(disk.path, profile / "backups");
    save("then");
    const std::string copy = health::make_manual_copy(test.file()).filename();
    save("today");
    restore(*test.workspace, copy);
    health::repair_backup(profile, copy);
    test.workspace.reset();
    EXPECT_EQ(start(), "then ");
    std::ofstream{test.file()} << "noise";
    health::prepare_latest_backup(profile, copy);
    EXPECT_EQ(start(), "then ");
    const auto aside = health::replaced_databases(disk.path);
    ASSERT_EQ(aside.size(), 1);
    EXPECT_EQ(base::read_file(aside[0].path / "workspace.sqlite3", 100), "noise");
}

// A separate disk for one test. `is_there` is false if mounting is not allowed.
struct SmallDisk : TestFolder {
    explicit SmallDisk(const char* size) {
        is_there = ::unshare(CLONE_NEWNS) == 0 &&
                   ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                   ::mount("tavrel", path.c_str(), "tmpfs", 0, size) == 0;
    }
    ~SmallDisk() {
        if (is_there) ::umount2(path.c_str(), MNT_DETACH);
    }
    bool is_there;
};

TEST_F(WorkspaceRestore, WorksWithCopiesOnAReadOnlyDisk) {
    const SmallDisk disk{"size=50m"};
    if (!disk.is_there) GTEST_SKIP() << "needs to mount a disk";
    fs::create_directory_symlink(disk.path, profile / "backups");
    save("then");
    health::make_due_backup(*test.workspace);
    const std::string copy = newest();
    save("today");
    ::mount("tavrel", disk.path.c_str(), "tmpfs", MS_REMOUNT | MS_RDONLY, "size=50m");
    restore(*test.workspace, copy);
    const std::string safety = newest();
    test.workspace.reset();
    EXPECT_EQ(start(), "then ");
    std::ofstream{test.file()} << "noise";
    health::prepare_latest_backup(profile, safety);
    EXPECT_EQ(start(), "then today ");
    EXPECT_EQ(health::replaced_databases(profile / "backups").size(), 1);
    EXPECT_NE(failure_of([&] { health::make_manual_copy(test.file()); }), "")
        << "the backup disk is read-only";
}

TEST_F(WorkspaceRestore, WorksWhileTheBackupDiskIsUnplugged) {
    fs::create_directory_symlink(profile / "away", profile / "backups");
    save("then");
    test.workspace.reset();
    health::repair_workspace(profile, health::OnUnreadable::fail);
    EXPECT_EQ(start(), "then ");
    EXPECT_EQ(health::replaced_databases(profile / "backups").size(), 1);
}

TEST_F(WorkspaceRestore, ReportsAFullDiskInsteadOfUsingAnOlderCopy) {
    const SmallDisk disk{"size=50m"};
    if (!disk.is_there) GTEST_SKIP() << "needs to mount a disk";
    const std::string no_space = "There is too little room on the disk for a copy of the workspace";
    save("then");
    connect("connected");
    health::make_due_backup(*test.workspace);
    for (int i = 0; i < 16; ++i)
        save_record(*test.lock(), Table::memory,
                    {{"id", std::to_string(i)}, {"text", std::string(500'000, 'x')}});
    save("yesterday");
    const std::string copy = health::make_manual_copy(test.file()).filename();
    save("today");
    test.workspace.reset();
    fs::copy(profile, disk.path, fs::copy_options::recursive);
    profile = disk.path;
    const fs::path file = profile / "workspace.sqlite3";
    const fs::path filler = profile / "filler";
    const auto leave = [&](std::uintmax_t bytes) {
        fs::remove(filler);
        std::ofstream{filler} << std::string(fs::space(profile).available - bytes, 'x');
    };

    // Room for nothing, for the present state, and for the copy next to it.
    for (const int megabytes : {5, 12, 20}) {
        leave(megabytes * 1'000'000U);
        Workspace workspace{file};
        EXPECT_EQ(failure_of([&] { restore(workspace, copy); }), no_space) << megabytes;
        EXPECT_EQ(find_ids(*workspace.lock(), Table::agents, {}).size(), 3);
        for (const health::FoundFile& safety : health::numbered_copies(profile / "backups"))
            fs::remove(safety.path);
    }
    leave(5'000'000);
    EXPECT_EQ(failure_of([&] { health::repair_backup(profile, copy); }), no_space);
    std::ofstream{file} << "noise";
    EXPECT_EQ(failure_of([&] { health::prepare_latest_backup(profile); }), no_space);
    fs::remove(filler);
    health::prepare_latest_backup(profile);
    EXPECT_EQ(start(), "then yesterday not-configured");
}

TEST_F(WorkspaceRestore, ChoosesTheCopyWithTheNewestContents) {
    save("long ago");
    const fs::path old = health::make_manual_copy(test.file());
    fs::last_write_time(old, fs::file_time_type::clock::now() - std::chrono::days{200});
    save("yesterday");
    health::make_manual_copy(test.file());
    test.workspace.reset();
    const std::string repaired = health::repair_backup(profile, old.filename())["filename"];
    std::ofstream{test.file()} << "noise";
    health::prepare_latest_backup(profile);
    EXPECT_EQ(start(), "long ago yesterday ");
    std::ofstream{test.file()} << "noise";
    health::prepare_latest_backup(profile, repaired);
    EXPECT_EQ(start(), "long ago ");
}

TEST_F(WorkspaceRestore, RebuildsADamagedLocalState) {
    const fs::path file = profile / "quarn-v1.sqlite3";
    {
        LocalState state{file};
        state.save("lang", "de");
        state.save("theme", "dark");
    }
    back_up_local_state(*test.lock());
    const std::map<std::string, std::string> kept{{"lang", "de"}, {"theme", "dark"}};
    const auto restart_with_lost_state = [&] {
        EXPECT_TRUE(health::needs_new_state(profile));
        const auto state = health::rebuild_state(profile, &*test.lock());
        EXPECT_FALSE(health::needs_new_state(profile));
        return state->load();
    };
    EXPECT_FALSE(health::needs_new_state(profile));
    std::ofstream{file} << "noise";
    EXPECT_EQ(restart_with_lost_state(), kept);
    // Readable values that were saved since then are newer than those in the workspace.
    {
        LocalState{file}.save("theme", "light");
        Connection{file, Connection::read_write}.run("UPDATE state SET value=x'00' WHERE key='lang'");
    }
    EXPECT_EQ(restart_with_lost_state(),
              (std::map<std::string, std::string>{{"lang", "de"}, {"theme", "light"}}));
    fs::remove(file);
    EXPECT_EQ(restart_with_lost_state(), kept);
    EXPECT_EQ(health::replaced_databases(profile / "backups").size(), 2);
}

}  // namespace
