#include "store/health/startup_check.h"

#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/files.h"
#include "store/health/damaged_log.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;
using testing::ElementsAre;

namespace {

constexpr const char* is_damaged =
    "The workspace failed its startup integrity check; original data was not reset";

// A closed profile with one agent.
struct ClosedProfile {
    ClosedProfile() {
        save_record(*test.lock(), Table::agents, {{"id", "ada"}});
        test.workspace.reset();
    }
    // Returns the ids of the agents that a start finds, or the error message.
    std::string start() const {
        try {
            const auto workspace = health::open_workspace(profile);
            auto db = workspace->lock();
            std::string found;
            for (const std::string& id : find_ids(*db, Table::agents, {}))
                found += id;
            return found;
        } catch (const Failure& failure) {
            return failure.what();
        }
    }
    std::map<std::string, std::string> files() const {
        std::map<std::string, std::string> found;
        for (const auto& entry : fs::recursive_directory_iterator{profile}) {
            // Every connection to the file creates an empty log and an index for it.
            if (entry.is_regular_file() && entry.file_size() > 0 &&
                entry.path().extension() != ".sqlite3-shm")
                found[fs::relative(entry.path(), profile)] = base::read_file(entry.path(), 1 << 28);
        }
        return found;
    }
    void write(const fs::path& name, std::string_view bytes) const {
        base::make_private_folder((profile / name).parent_path());
        base::write_file(profile / name, bytes);
    }
    // Leaves a copy with one more agent for the next start, as a repair does.
    void prepare_copy() const {
        fs::copy_file(file, profile / health::repaired_file);
        {
            Workspace copy{profile / health::repaired_file};
            save_record(*copy.lock(), Table::agents, {{"id", "+repaired"}});
        }
        write(health::manifest_file, Json{{"candidate", health::fingerprint(profile / health::repaired_file)},
                                          {"source", health::fingerprint_files(profile)}}
                                         .dump());
    }

    TestWorkspace test;
    fs::path profile = test.folder.path;
    fs::path file = test.file();
};

TEST(StartupCheck, LeavesUnusableWorkspacesUnchanged) {
    const std::pair<std::function<void(ClosedProfile&)>, std::string> cases[] = {
        {[](ClosedProfile&) {}, "ada"},
        {[](ClosedProfile& p) {
             std::fstream file{p.file, std::ios::in | std::ios::out | std::ios::binary};
             file.seekp(-4096, std::ios::end);
             file << std::string(4096, 'x');
         },
         is_damaged},
        {[](ClosedProfile& p) { p.write(health::workspace_file, std::string(8192, 'x')); },
         "Cannot check the database"},
        {[](ClosedProfile& p) {
             Connection db{p.file, Connection::read_write};
             db.run_script("PRAGMA user_version=2");
         },
         "Workspace database is newer than this app; downgrade refused"},
        {[](ClosedProfile& p) {  // sealed with another key
             Connection db{p.file, Connection::read_write};
             for (const char* const table : {"providers", "settings", "agents"})
                 db.run("UPDATE " + std::string{table} + " SET payload=?1", Blob{std::string(100, 'x')});
         },
         "Windows data protection failed; local data was not reset"},
        {[](ClosedProfile& p) {
             fs::remove(p.file);
             p.write("backups/workspace-auto-1.zip", "");
         },
         is_damaged},
        {[](ClosedProfile& p) {
             fs::create_directories(p.profile / "backups/damaged-1-x");
             fs::rename(p.file, p.profile / "backups/damaged-1-x" / health::workspace_file);
         },
         is_damaged},
        {[](ClosedProfile& p) {
             fs::remove(p.file);
             p.write("workspace.sqlite3-wal", "x");
         },
         is_damaged},
        {[](ClosedProfile& p) {
             fs::remove(p.file);
             p.write("workspace.sqlite3-journal", std::string(512, 'x'));
         },
         is_damaged},
        {[](ClosedProfile& p) { fs::remove(p.file); }, ""},
        {[](ClosedProfile& p) {  // the very first start was interrupted
             p.write(health::workspace_file, "");
             p.write("workspace.sqlite3-journal",
                     "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7" + std::string(504, '\0'));
         },
         ""},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        ClosedProfile profile;
        cases[i].first(profile);
        const auto before = profile.files();
        EXPECT_EQ(profile.start(), cases[i].second) << i;
        const bool is_unchanged = profile.files() == before;
        EXPECT_TRUE(is_unchanged || cases[i].second.size() <= 3) << i;
    }
}

TEST(StartupCheck, InstallsAPreparedCopyAndKeepsTheDamagedFiles) {
    ClosedProfile profile;
    const std::string damaged = base::read_file(profile.file, 1 << 28);
    profile.prepare_copy();
    EXPECT_EQ(profile.start(), "ada+repaired");
    const auto aside = health::replaced_databases(profile.profile / "backups");
    ASSERT_EQ(aside.size(), 1);
    EXPECT_TRUE(base::read_file(aside[0].path / health::workspace_file, 1 << 28) == damaged);
    EXPECT_FALSE(fs::exists(profile.profile / health::manifest_file));
}

TEST(StartupCheck, ResumesAnInterruptedInstallation) {
    ClosedProfile profile;
    profile.prepare_copy();
    fs::create_directories(profile.profile / "backups/damaged-1-x");
    fs::rename(profile.file, profile.profile / "backups/damaged-1-x" / health::workspace_file);
    EXPECT_EQ(profile.start(), "ada+repaired");
    EXPECT_TRUE(fs::exists(profile.profile / "backups/damaged-1-x" / health::workspace_file));
}

TEST(StartupCheck, InstallsNoOutdatedOrInvalidCopy) {
    {
        ClosedProfile profile;
        profile.prepare_copy();
        save_record(*Workspace{profile.file}.lock(), Table::agents, {{"id", "+later"}});
        EXPECT_EQ(profile.start(), "ada+later");
        EXPECT_FALSE(fs::exists(profile.profile / health::manifest_file));
        EXPECT_TRUE(fs::exists(profile.profile / health::repaired_file));
    }
    const std::pair<std::function<void(ClosedProfile&)>, const char*> cases[] = {
        {[](ClosedProfile& p) { p.write(health::manifest_file, "{"); },
         "The repair manifest is outdated; prepare a new repair before restarting"},
        {[](ClosedProfile& p) { p.write(health::manifest_file, "{}"); },
         "Database files changed after repair preparation; original files were kept"},
        {[](ClosedProfile& p) { p.write("workspace.repaired.sqlite3-journal", "x"); },
         "The repaired database is not a standalone snapshot; original files were kept"},
    };
    for (const auto& [change, message] : cases) {
        ClosedProfile profile;
        profile.prepare_copy();
        change(profile);
        const auto before = profile.files();
        EXPECT_EQ(profile.start(), message);
        EXPECT_TRUE(profile.files() == before) << message;
    }
}

TEST(StartupCheck, MovesNoFilesThatAnotherProcessUses) {
    ClosedProfile profile;
    profile.prepare_copy();
    const base::Descriptor in_use{::open(profile.file.c_str(), O_RDWR | O_CLOEXEC)};
    EXPECT_EQ(profile.start(), "Cannot move the damaged database aside; installation stopped");
    EXPECT_TRUE(fs::exists(profile.file));
}

TEST(ProfileFiles, AreDistinguishedByNameAndType) {
    const TestFolder folder;
    const auto write = [&](const char* name) { std::ofstream{folder.path / name} << 'x'; };
    for (const char* const name :
         {"workspace-.sqlite3", "workspace-12x.sqlite3", "workspace-+12-a.sqlite3", "workspace-42.sqlite3",
          "workspace-manual-7-a.sqlite3", "workspace-auto-5.zip", "other.zip"})
        write(name);
    fs::create_directory(folder.path / "workspace-5.sqlite3");
    std::vector<std::int64_t> numbers;
    for (const auto& copy : health::numbered_copies(folder.path))
        numbers.push_back(copy.time);
    EXPECT_THAT(numbers, testing::UnorderedElementsAre(12, 42));
    EXPECT_EQ(health::automatic_backups(folder.path).size(), 1);
    EXPECT_EQ(health::all_backups(folder.path).size(), 6);
    EXPECT_TRUE(health::all_backups(folder.path / "missing").empty());
}

TEST(ProfileFiles, OfOldRepairsAreRemovedExceptTheLastTwo) {
    const TestFolder profile;
    const std::int64_t now = std::time(nullptr);
    const auto set_age = [&](const fs::path& path, int days) {
        fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::days{days});
    };
    for (const int days : {1, 35, 40, 50}) {
        const auto folder = profile.path / "backups" / ("damaged-" + std::to_string(days));
        fs::create_directories(folder);
        set_age(folder, days);
    }
    std::ofstream{profile.path / health::repaired_file} << 'x';
    set_age(profile.path / health::repaired_file, 8);
    std::ofstream{profile.path / health::manifest_file} << 'x';
    health::remove_old_repair_files(profile.path, now);
    EXPECT_TRUE(fs::exists(profile.path / health::repaired_file));
    fs::remove(profile.path / health::manifest_file);
    health::remove_old_repair_files(profile.path, now);
    EXPECT_FALSE(fs::exists(profile.path / health::repaired_file));
    std::vector<std::string> left;
    for (const auto& folder : health::replaced_databases(profile.path / "backups"))
        left.push_back(folder.path.filename());
    EXPECT_THAT(left, ElementsAre("damaged-1", "damaged-35"));
}

// A power cut can damage the end of the log. SQLite reads up to the damage and doesn't report the rest.
TEST(StartupCheck, ReportsADamagedLog) {
    TestWorkspace test;
    for (int i = 0; i < 40; ++i)
        save_record(*test.lock(), Table::memory,
                    {{"id", "note-" + std::to_string(i)}, {"text", std::string(5000, 'x')}});
    for (const bool is_broken : {false, true}) {
        const TestFolder profile;
        const fs::path file = profile.path / "workspace.sqlite3";
        fs::copy_file(test.file(), file);
        std::string log = base::read_file(test.file().native() + "-wal", 1 << 28);
        if (is_broken) log[log.size() - 300'000] ^= 1;
        base::write_file(file.native() + "-wal", log);
        const auto workspace = health::open_workspace(profile.path);
        EXPECT_EQ(has_record(*workspace->lock(), Table::settings, "lost-last-writes"), is_broken);
        EXPECT_EQ(has_record(*workspace->lock(), Table::memory, "note-39"), !is_broken);

        // The loss is reported once, also if the app is killed soon afterwards.
        const fs::path killed = profile.path / "killed.sqlite3";
        fs::copy_file(file.native() + "-wal", killed.native() + "-wal");
        EXPECT_FALSE(health::is_log_damaged(killed));
    }
}

}  // namespace
