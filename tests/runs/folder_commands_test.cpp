#include "runs/folder_commands.h"

#include <fstream>
#include <gtest/gtest.h>

#include "../store/failure_of.h"
#include "../store/test_workspace.h"
#include "base/files.h"
#include "base/json.h"
#include "base/time.h"
#include "platform/child.h"
#include "restore_points/maintenance.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"
#include "runs/changes.h"
#include "store/records.h"

namespace fs = std::filesystem;

namespace {

class NoDesktop : public platform::Desktop {
    bool open(const std::string&) override { return false; }
    bool reveal(const fs::path&) override { return false; }
    void notify(const std::string&, const std::string&) override {}
    std::vector<fs::path> choose(const platform::FileDialog&) override { return {}; }
};

// A project in which a run has just ended.
class FolderCommands : public testing::Test {
  protected:
    FolderCommands() {
        fs::create_directories(folder);
        write(folder / "a.txt", "old");
        write(folder / "b.txt", "old");
        checkpoint = restore_points::create_restore_point(profile.folder, folder, "Before Tavrel run t");
    }
    ~FolderCommands() override { restore_points::finish_maintenance(); }

    static void write(const fs::path& file, std::string_view text) { std::ofstream{file} << text; }
    std::string read(const char* name) const { return base::read_file(folder / name, 100); }

    void save(const Json& more = Json::object()) {
        Json task{{"id", "t"},
                  {"executionMode", "work"},
                  {"checkpoint", checkpoint},
                  {"workingFolderCanonical", folder.string()}};
        task.update(more);
        store::save_record(*workspace.lock(), store::Table::tasks, task);
    }
    Json saved() { return *store::load_record(*workspace.lock(), store::Table::tasks, "t"); }

    void create_changed_copy() {
        restore_points::create_run_work_copy(profile.folder, folder, checkpoint, copy);
        write(copy / "a.txt", "new");
        save({{"sandbox", copy.string()}, {"pendingMerge", true}});
    }

    TestWorkspace workspace;
    NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{fs::canonical(workspace.folder.path), *workspace.workspace, desktop, active,
                           [](std::string_view, const Json&) {}};
    const fs::path folder = profile.folder / "project";
    const fs::path copy = profile.folder / "sandboxes/t";
    std::string checkpoint;
};

TEST_F(FolderCommands, RevertARunAndUndoTheRevert) {
    save();
    write(folder / "a.txt", "the run's");
    EXPECT_EQ(failure_of([&] { runs::revert_run(profile, "t", true); }),
              "This run has no matching folder restore to undo");
    const Json reverted = runs::revert_run(profile, "t", false);
    EXPECT_EQ(reverted, saved());
    EXPECT_EQ(reverted["reverted"], true);
    EXPECT_EQ(reverted["revertedFiles"], 1);
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(failure_of([&] { runs::revert_run(profile, "t", false); }),
              "This run has no matching folder restore to undo");
    EXPECT_EQ(runs::revert_run(profile, "t", true)["reverted"], false);
    EXPECT_EQ(read("a.txt"), "the run's");
}

TEST_F(FolderCommands, KeepTheUsersChangesAcrossReverts) {
    save();
    write(folder / "a.txt", "the run's");
    runs::revert_run(profile, "t", false);
    write(folder / "b.txt", "the user's");
    runs::revert_run(profile, "t", true);
    EXPECT_EQ(read("a.txt"), "the run's");
    EXPECT_EQ(read("b.txt"), "old");
    runs::revert_run(profile, "t", false);
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(read("b.txt"), "the user's");
}

TEST_F(FolderCommands, PreviewLaterChangesThatARevertWouldLose) {
    write(folder / "a.txt", "the run's");
    write(folder / "c.txt", "the run's");
    const std::int64_t end = base::now_seconds();
    save({{"changes", {{{"status", "M"}, {"path", "a.txt"}}, {{"status", "A"}, {"path", "c.txt"}}}},
          {"finishedAt", end}});
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["count"], 0);

    write(folder / "b.txt", "the user's");
    write(folder / "c.txt", "the run's, and a line of the user's");
    fs::last_write_time(folder / "c.txt", fs::file_time_type::clock::now() + std::chrono::seconds{5});
    const Json later = runs::preview_revert(profile, "t", false);
    EXPECT_EQ(later["files"], (Json{"b.txt", "c.txt"}));
    EXPECT_EQ(later["authors"], Json::object());
    for (const std::vector<std::string>& step :
         {std::vector<std::string>{"init", "-q", "."},
          {"add", "b.txt"},
          {"-c", "user.name=Eva", "-c", "user.email=eva@example.org", "commit", "-qm", "Mine"}}) {
        std::vector<std::string> git{"git"};
        git.insert(git.end(), step.begin(), step.end());
        platform::run_program({.arguments = git, .folder = folder});
    }
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["authors"], (Json{{"b.txt", "Eva"}}));
    EXPECT_EQ(runs::revert_run(profile, "t", false)["revertedNames"], (Json{"a.txt", "b.txt", "c.txt"}));
    EXPECT_EQ(runs::preview_revert(profile, "t", true)["count"], 0);
}

TEST_F(FolderCommands, DoNotListChangesOfAKilledRunAsLaterChanges) {
    write(folder / "a.txt", "half of it");
    save({{"status", "interrupted"}, {"changesUnknown", true}});
    runs::record_missing_changes(profile);
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["count"], 0);
    fs::last_write_time(folder / "a.txt", fs::file_time_type::clock::now() + std::chrono::seconds{5});
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["files"], (Json{"a.txt"}));
}

TEST_F(FolderCommands, DoNotListUnlistedChangesOfARunAsLaterChanges) {
    write(folder / "a.txt", "the run's");
    save({{"changesError", "Restore point failed: git error"}, {"finishedAt", base::now_seconds()}});
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["count"], 0);
    write(folder / "b.txt", "the user's");
    fs::last_write_time(folder / "b.txt", fs::file_time_type::clock::now() + std::chrono::seconds{5});
    EXPECT_EQ(runs::preview_revert(profile, "t", false)["files"], (Json{"b.txt"}));
}

TEST_F(FolderCommands, DoNotRecreateAMovedFolder) {
    const std::string gone = folder.string() + " is no longer there; nothing was changed";
    const fs::path elsewhere = profile.folder / "elsewhere";
    const Json changed{{"status", "M"}, {"path", "a.txt"}};
    create_changed_copy();
    fs::rename(folder, elsewhere);
    EXPECT_EQ(failure_of([&] { runs::merge_run(profile, "t", true); }), gone);
    save({{"changes", {changed}}});
    EXPECT_EQ(failure_of([&] { runs::revert_run(profile, "t", false); }), gone);
    EXPECT_FALSE(fs::exists(folder));

    // If the run itself has removed everything, the folder is created again.
    save({{"changes", {{{"status", "D"}, {"path", "a.txt"}}, {{"status", "D"}, {"path", "b.txt"}}}}});
    runs::revert_run(profile, "t", false);
    EXPECT_EQ(read("a.txt"), "old");
}

// State after a crash: some files are restored, and the record has the restore point from before that.
TEST_F(FolderCommands, CompleteAnInterruptedRevert) {
    write(folder / "a.txt", "the run's");
    write(folder / "b.txt", "the run's");
    const auto before = restore_points::create_restore_point(profile.folder, folder, "Before restoring");
    save({{"revertCheckpoint", before}});
    write(folder / "a.txt", "old");
    runs::revert_run(profile, "t", false);
    EXPECT_EQ(read("b.txt"), "old");
    EXPECT_FALSE(saved().contains("revertCheckpoint"));
    runs::revert_run(profile, "t", true);
    EXPECT_EQ(read("a.txt"), "the run's");
    EXPECT_EQ(read("b.txt"), "the run's");
}

TEST_F(FolderCommands, RefuseARevertWhileATaskIsRunning) {
    save();
    const auto run = active.begin("run:other");
    EXPECT_EQ(failure_of([&] { runs::revert_run(profile, "t", false); }),
              "Wait until running tasks and imports finish");
}

TEST_F(FolderCommands, ApplyAWorkCopyAndRevertIt) {
    create_changed_copy();
    EXPECT_EQ(failure_of([&] { runs::revert_run(profile, "t", false); }),
              "This run worked in a copy; its changes were never applied to the folder");
    const Json merged = runs::merge_run(profile, "t", true);
    EXPECT_EQ(merged["mergedFiles"], 1);
    EXPECT_EQ(merged["pendingMerge"], false);
    EXPECT_FALSE(merged.contains("mergeCheckpoint"));
    EXPECT_EQ(read("a.txt"), "new");
    EXPECT_FALSE(fs::exists(copy));
    EXPECT_EQ(failure_of([&] { runs::merge_run(profile, "t", true); }), "This run has no changes waiting");
    runs::revert_run(profile, "t", false);
    EXPECT_EQ(read("a.txt"), "old");
}

// State after a crash: some files are applied, and the record has the restore point from before that.
TEST_F(FolderCommands, CompleteAnInterruptedApply) {
    create_changed_copy();
    write(copy / "b.txt", "new");
    save({{"sandbox", copy.string()}, {"pendingMerge", true}, {"mergeCheckpoint", checkpoint}});
    write(folder / "a.txt", "new");
    runs::merge_run(profile, "t", true);
    EXPECT_EQ(read("b.txt"), "new");
    runs::revert_run(profile, "t", false);
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(read("b.txt"), "old");
}

TEST_F(FolderCommands, RollBackAnInterruptedApplyWhenDiscarded) {
    create_changed_copy();
    write(copy / "b.txt", "new");
    write(copy / "c.txt", "new");
    write(folder / "b.txt", "the user's");
    const auto before = restore_points::create_restore_point(profile.folder, folder, "Before applying");
    save({{"sandbox", copy.string()}, {"pendingMerge", true}, {"mergeCheckpoint", before}});
    write(folder / "a.txt", "new");
    write(folder / "c.txt", "new");
    write(folder / "d.txt", "the user's, later");
    runs::merge_run(profile, "t", false);
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(read("b.txt"), "the user's");
    EXPECT_FALSE(fs::exists(folder / "c.txt"));
    EXPECT_EQ(read("d.txt"), "the user's, later");
}

TEST_F(FolderCommands, KeepTheWorkCopyUntilItIsAppliedOrDiscarded) {
    create_changed_copy();
    write(folder / "a.txt", "the user's");
    const Json before = saved();
    EXPECT_NE(failure_of([&] { runs::merge_run(profile, "t", true); }), "");
    EXPECT_EQ(saved(), before);
    EXPECT_TRUE(fs::exists(copy / "a.txt"));
    EXPECT_EQ(runs::merge_run(profile, "t", false)["discarded"], true);
    EXPECT_FALSE(fs::exists(copy));
    EXPECT_EQ(read("a.txt"), "the user's");
}

}  // namespace
