#include "restore_points/work_copies.h"

#include "on_disk.h"
#include "project.h"

namespace restore_points {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

class WorkCopy : public Project {
  protected:
    void begin() {
        id = create();
        create_run_work_copy(profile, folder, id, copy);
    }
    // Writes a file in the run's work copy.
    void edit(const std::string& path, std::string_view content, int mode = 0644) const {
        fs::create_directories((copy / path).parent_path());
        std::ofstream{copy / path, std::ios::binary} << content;
        ::chmod((copy / path).c_str(), mode);
    }
    RestoreResult apply() const { return apply_work_copy_changes(profile, folder, id, copy); }
    Changes list() const { return list_work_copy_changes(profile, folder, id, copy); }

    std::string id;
    const fs::path copy = home / "profile/sandboxes/run-1";
};

TEST_F(WorkCopy, ContainsTheProjectAndAppliesItsChanges) {
    write(".gitattributes", "* text=auto\n");
    write("windows.txt", "one\r\ntwo\r\n");
    write("run.sh", "#!/bin/sh\n", 0755);
    write("old.txt", "old");
    write("docs", "becomes a folder");
    fs::create_directories(folder / "empty");
    fs::create_symlink("old.txt", folder / "link");
    begin();
    EXPECT_THAT(difference(content_of(folder), content_of(copy)), IsEmpty());
    EXPECT_THAT(list().files, IsEmpty());

    edit("windows.txt", "one\r\nthree\r\n");
    edit("new.sh", "#!/bin/sh\n", 0755);
    edit("inner/new.txt", "new");
    fs::remove(copy / "old.txt");
    fs::remove(copy / "docs");
    edit("docs/index.md", "a folder now");
    fs::remove(copy / "link");
    fs::create_symlink("inner/new.txt", copy / "link");
    fs::create_symlink("../windows.txt", copy / "inner/up");
    const auto before = content_of(folder);
    const auto wanted = content_of(copy);
    const auto applied = apply();
    EXPECT_EQ(applied.files, 8u);
    EXPECT_THAT(difference(wanted, content_of(folder)), IsEmpty());

    restore(applied.safety_point);
    auto after = content_of(folder);
    after.erase("inner");
    EXPECT_THAT(difference(before, after), IsEmpty());
}

TEST_F(WorkCopy, IsOnTheDiskOnceApplied) {
    begin();
    edit("new.txt", "new");
    apply();
    EXPECT_TRUE(is_on_disk(folder / "new.txt"));
}

TEST_F(WorkCopy, AppliesNoSettingsOfOtherPrograms) {
    begin();
    edit(".vscode/settings.json", "{}");
    edit(".Claude/notes.md", "x");
    edit(".mcp.json", "{}");
    edit("sub/.gitattributes", "* text\n");
    EXPECT_EQ(apply().files, 1u);
    EXPECT_FALSE(fs::exists(folder / ".vscode"));
    EXPECT_TRUE(fs::exists(folder / "sub/.gitattributes"));
}

TEST_F(WorkCopy, ReportsConflictingChanges) {
    for (int i = 0; i < 10; ++i)
        write("f" + std::to_string(i), "old");
    write("dir/file", "old");
    begin();
    for (int i = 0; i < 10; ++i) {
        write("f" + std::to_string(i), "the user's");
        edit("f" + std::to_string(i), "the run's");
    }
    edit("other", "fine by itself");
    EXPECT_EQ(
        failure_of([&] { apply(); }),
        "These files changed in the folder too since the run started: f0, f1, f2, f3, f4, f5, f6, f7. Review "
        "them, then discard the run or run it again.");
    EXPECT_EQ(read("f0"), "the user's");
    EXPECT_FALSE(fs::exists(folder / "other"));
}

TEST_F(WorkCopy, ReportsAConflictBetweenAFolderAndAFile) {
    write("dir/file", "old");
    begin();
    write("dir/more", "the user's");
    fs::remove_all(copy / "dir");
    edit("dir", "a file now");
    EXPECT_THAT(failure_of([&] { apply(); }), HasSubstr("since the run started: dir"));
    EXPECT_EQ(read("dir/more"), "the user's");
}

// An ignored file is in no restore point, so it would be lost for good.
TEST_F(WorkCopy, DoesNotReplaceIgnoredFiles) {
    write(".gitignore", "*.bin\n");
    write("data.bin", "years of work");
    begin();
    edit(".gitignore", "");
    edit("data.bin", "the run's");
    EXPECT_THAT(failure_of([&] { apply(); }), HasSubstr("since the run started: data.bin"));
    EXPECT_EQ(read("data.bin"), "years of work");
}

TEST_F(WorkCopy, ResumesAnInterruptedApply) {
    write("a.txt", "old");
    write("b.txt", "old");
    write("c.txt", "old");
    begin();
    edit("a.txt", "new");
    edit("b.txt", "new");
    fs::remove(copy / "c.txt");
    write("a.txt", "new");
    fs::remove(folder / "c.txt");
    std::ofstream{home / "profile/sandboxes/run-1.index.lock"} << "left by a git that was killed";
    EXPECT_EQ(apply().files, 3u);
    EXPECT_THAT(difference(content_of(copy), content_of(folder)), IsEmpty());
}

TEST_F(WorkCopy, RejectsLinksToTheOutside) {
    write("docs/a.md", "old");
    begin();
    for (const auto& target : {fs::path{"/etc/passwd"}, fs::path{"../outside"}, copy / "docs/a.md"}) {
        fs::remove(copy / "link");
        fs::create_symlink(target, copy / "link");
        EXPECT_EQ(failure_of([&] { apply(); }),
                  "link is a link or leads outside the folder; nothing was applied");
    }
    fs::remove(copy / "link");
    edit("docs/b.md", "new");
    fs::create_directories(home / "outside");
    fs::rename(folder / "docs", home / "outside/docs");
    fs::create_symlink(home / "outside/docs", folder / "docs");
    EXPECT_EQ(failure_of([&] { apply(); }),
              "docs/b.md is a link or leads outside the folder; nothing was applied");
    EXPECT_FALSE(fs::exists(home / "outside/docs/b.md"));
}

TEST_F(WorkCopy, DeletesNothingIfItIsMissing) {
    write("a.txt", "old");
    begin();
    remove_run_work_copy(copy);
    EXPECT_FALSE(fs::exists(home / "profile/sandboxes/run-1.index"));
    EXPECT_EQ(failure_of([&] { apply(); }), "The run's work copy is missing; nothing was changed");
    EXPECT_EQ(read("a.txt"), "old");
    remove_run_work_copy(copy);
}

TEST_F(WorkCopy, ListsChangesWhileTheProjectIsMissing) {
    begin();
    edit("a.txt", "the run's");
    fs::rename(folder, home / "moved");
    EXPECT_EQ(by_path(list()), (std::map<std::string, std::string>{{"a.txt", "A"}}));
}

TEST_F(WorkCopy, IsNeverOverwritten) {
    begin();
    edit("a.txt", "the run's");
    EXPECT_EQ(failure_of([&] { create_run_work_copy(profile, folder, id, copy); }),
              "Cannot create the work copy");
    EXPECT_EQ(by_path(list()), (std::map<std::string, std::string>{{"a.txt", "A"}}));
}

TEST_F(WorkCopy, IsNotCreatedAfterAStopRequest) {
    write("a.txt", "old");
    id = create();
    std::stop_source stop_source;
    stop_source.request_stop();
    EXPECT_THROW(create_run_work_copy(profile, folder, id, copy, stop_source.get_token()), Failure);
    EXPECT_FALSE(fs::exists(copy));
    create_run_work_copy(profile, folder, id, copy);
    EXPECT_THAT(list().files, IsEmpty());
}

// Restore points contain no databases and few ignored files, but a run may have been asked for just those.
TEST_F(WorkCopy, AppliesNewFilesThatRestorePointsExclude) {
    write(".gitignore", "reports/\n");
    write("own.db", "the user's");
    begin();
    edit("result.sqlite3", "a database");
    edit("reports/2024/sum.pdf", "a report");
    edit("own.db", "of a trial");
    for (const char* name : {".env", "node_modules/x/index.js", "reports/.cache/x"})
        edit(name, "left out");
    EXPECT_EQ(by_path(list()),
              (std::map<std::string, std::string>{{"reports/2024/sum.pdf", "A"}, {"result.sqlite3", "A"}}));
    write("result.sqlite3", "a database");  // left by an interrupted apply
    EXPECT_EQ(apply().files, 2u);
    EXPECT_EQ(read("reports/2024/sum.pdf"), "a report");
    EXPECT_EQ(read("own.db"), "the user's");
    EXPECT_FALSE(fs::exists(folder / "node_modules"));
    EXPECT_FALSE(fs::exists(folder / "reports/.cache"));
}

}  // namespace

}  // namespace restore_points
