#include "restore_points/restore_points.h"

#include <csignal>
#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

#include "platform/folders.h"
#include "project.h"
#include "restore_points/coverage.h"
#include "restore_points/git.h"
#include "restore_points/operations.h"
#include "restore_points/recovery.h"

namespace restore_points {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::StartsWith;
using testing::UnorderedElementsAre;

const std::string odd_name = "-odd \"name\"\n\t\\ \xff'*[a]?.txt";

// A folder with all kinds of files that git doesn't keep unchanged by itself.
class UnusualFiles : public Project {
  protected:
    UnusualFiles() {
        write(".gitattributes", "* text=auto eol=lf\n*.id ident\n*.utf16 working-tree-encoding=UTF-16\n");
        write(".gitignore", "*.log\nnotes/\n");
        write("windows.txt", "one\r\ntwo\r\n");
        write("mixed.txt", "one\r\ntwo\n");
        write("version.id", "$Id$");
        write("wide.utf16", "not really");
        write("binary.bin", std::string("\0\1\xff\r\n\0", 6));
        write("run.sh", "#!/bin/sh\n", 0755);
        write("private.txt", "for me alone", 0600);
        write(odd_name, "odd");
        write("git~1/a b", "short name");
        write(std::string(255, 'n'), "long name");
        write("deep/er/file.txt", "deep");
        write("empty.txt", "");
        write("notes/plan.md", "ignored, and work all the same");
        write("Readme", "upper");
        write("readme", "lower");
        fs::create_directories(folder / "nothing/in/here");
        fs::create_symlink("deep", folder / "link-to-folder");
        fs::create_symlink("nowhere", folder / "dangling");
        fs::create_symlink("/etc", folder / "link-outside");
        write("lib/committed/code.c", "int a;");
        make_repository("lib/committed", true);
        write("lib/committed/later.c", "int b;");
        write("lib/started/code.c", "int c;");
        write("lib/started/:(top)odd", "odd");
        write("lib/started/x/y/z/inner/code.c", "int d;");
        make_repository("lib/started", false);
        make_repository("lib/started/x/y/z/inner", true);
        make_repository("lib/bare-start", false);
        write("module/.git", "gitdir: ../elsewhere\n");
        write("module/file", "of a submodule");
    }

    void remove_everything() const {
        for (const auto& entry : fs::directory_iterator{folder})
            fs::remove_all(entry.path());
    }
};

TEST_F(UnusualFiles, AreRestoredAfterAnyChange) {
    const auto before = content_of(folder);
    const auto id = create();
    EXPECT_THAT(changes(id), IsEmpty());

    const auto outside = home / "outside";
    fs::create_directories(outside);
    const std::pair<const char*, std::function<void()>> damages[] = {
        {"all files removed", [&] { remove_everything(); }},
        {"the folder itself removed", [&] { fs::remove_all(folder); }},
        {"every file overwritten",
         [&] {
             for (const auto& [path, what] : before) {
                 if (what.starts_with("file") || what.starts_with("program")) write(path, "overwritten");
             }
         }},
        {"programs and files swapped",
         [&] {
             ::chmod((folder / "run.sh").c_str(), 0644);
             ::chmod((folder / "windows.txt").c_str(), 0755);
         }},
        {"a folder became a file",
         [&] {
             fs::remove_all(folder / "deep");
             write("deep", "a file now");
         }},
        {"a file became a folder",
         [&] {
             fs::remove(folder / "empty.txt");
             write("empty.txt/inside/of/it", "deeper");
         }},
        {"a folder became a link to the outside",
         [&] {
             fs::remove_all(folder / "deep");
             fs::create_directories(outside / "er");
             std::ofstream{outside / "er/file.txt"} << "not the project's";
             fs::create_symlink(outside, folder / "deep");
         }},
        {"a pipe took a file's place",
         [&] {
             fs::remove(folder / "mixed.txt");
             ::mkfifo((folder / "mixed.txt").c_str(), 0600);
         }},
        {"links changed sides",
         [&] {
             fs::remove(folder / "link-to-folder");
             write("link-to-folder", "a file now");
             fs::remove(folder / "windows.txt");
             fs::create_symlink("mixed.txt", folder / "windows.txt");
         }},
        {"names changed case",
         [&] {
             fs::rename(folder / "Readme", folder / "README");
             fs::rename(folder / "lib", folder / "Lib");
         }},
        {"everything became ignored",
         [&] {
             write(".gitignore", "*\n");
             write("mixed.txt", "changed");
             fs::remove(folder / "windows.txt");
         }},
        {"the repositories inside were made anew",
         [&] {
             fs::remove_all(folder / "lib/committed/.git");
             write("lib/started/code.c", "changed");
             make_repository("lib/started", true);
             make_repository("deep", true);
         }},
    };
    for (const auto& [name, damage] : damages) {
        SCOPED_TRACE(name);
        damage();
        const auto restored = restore(id);
        auto after = content_of(folder);
        // New folders stay, but they are empty.
        std::erase_if(after, [&](const auto& entry) {
            return entry.second == "folder" && !before.contains(entry.first);
        });
        EXPECT_THAT(difference(before, after), IsEmpty());
        EXPECT_GT(restored.files, 0u);
        EXPECT_THAT(changes(id), IsEmpty());
        if (fs::exists(outside / "er")) {
            EXPECT_EQ(base::read_file(outside / "er/file.txt", 100), "not the project's");
        }
    }
}

TEST_F(UnusualFiles, CanBeRestoredToTheStateBeforeARestore) {
    const auto id = create();
    write("windows.txt", "the run's");
    write("new/file.txt", "also the run's");
    fs::remove(folder / "run.sh");
    const auto damaged = content_of(folder);
    std::string kept;
    const auto restored =
        restore_folder_to_restore_point(profile, folder, id, [&](const std::string& safety) {
            kept = safety;
            auto now = content_of(folder);
            std::erase_if(now,
                          [](const auto& entry) { return entry.first.starts_with(".tavrel-program-tmp"); });
            EXPECT_THAT(difference(damaged, now), IsEmpty());
        });
    EXPECT_EQ(restored.files, 3u);
    EXPECT_EQ(restored.safety_point, kept);
    restore(kept);
    EXPECT_THAT(difference(damaged, content_of(folder)), IsEmpty());
}

TEST_F(Project, KeepsIgnoredWorkInAFolderThatReplacedAFile) {
    write(".gitignore", "notes/\n");
    write("notes", "short");
    create();
    fs::remove(folder / "notes");
    write("notes/plan.md", "long");
    const auto id = create();
    fs::remove_all(folder / "notes");
    restore(id);
    EXPECT_EQ(read("notes/plan.md"), "long");
}

TEST_F(Project, StaysUnchangedIfTheSafetyPointCannotBeSaved) {
    write("a.txt", "old");
    const auto id = create();
    write("a.txt", "new");
    EXPECT_EQ(failure_of([&] {
                  restore_folder_to_restore_point(profile, folder, id,
                                                  [](const auto&) { throw Failure{"Database is locked"}; });
              }),
              "Database is locked");
    EXPECT_EQ(read("a.txt"), "new");
}

// Replaces git with a shell script for the first call of one of its commands. `$git` is the real program.
class GitWrapper {
  public:
    GitWrapper(const fs::path& home, const std::string& command, const std::string& script)
        : path_(::getenv("PATH")) {
        const auto folder = home / "instead-of-git";
        fs::create_directory(folder);
        std::ofstream{folder / "git"} << "#!/bin/sh\ngit='" << platform::find_program("git").value().string()
                                      << "'\ncase \" $* \" in *' " << command << " '*) if mkdir '"
                                      << (folder / "called").string() << "' 2>/dev/null; then\n"
                                      << script << "\nfi;; esac\nexec \"$git\" \"$@\"\n";
        ::chmod((folder / "git").c_str(), 0755);
        ::setenv("PATH", (folder.string() + ":" + path_).c_str(), 1);
    }
    ~GitWrapper() { ::setenv("PATH", path_.c_str(), 1); }

  private:
    std::string path_;
};

TEST_F(Project, KeepsFilesThatTheUserSavesDuringARestore) {
    write("a.txt", "old");
    const auto id = create();
    write("a.txt", "the run's");
    const GitWrapper git{home, "checkout-index", "printf 'saved just now' > a.txt; echo new > b.txt"};
    const auto restored = restore(id);
    EXPECT_EQ(read("a.txt"), "old");
    restore(restored.safety_point);
    EXPECT_EQ(read("a.txt"), "saved just now");
    EXPECT_EQ(read("b.txt"), "new\n");
}

// The file keeps its size and changes within the same second, and git then reads other files for a while.
TEST_F(Project, DetectsAFileThatChangesWhileGitReads) {
    write("a.txt", "old");
    const auto index = restore_point_store_path(profile, folder) / "index";
    const GitWrapper git{
        home, "update-index",
        "\"$git\" \"$@\" && printf new > a.txt && sleep 1.1 && touch '" + index.string() + "'; exit"};
    EXPECT_THAT(changes(create()), ElementsAre(Pair("a.txt", "M")));
}

TEST_F(Project, RestoresPrivatePermissions) {
    ::umask(022);  // Debian 13 has another default
    write("private.txt", "old", 0600);
    write("gone.sh", "old", 0700);
    write("closed/in.txt", "old");
    write("open.txt", "old");
    ::chmod((folder / "closed").c_str(), 0700);
    const auto id = create();
    write("private.txt", "new", 0644);
    fs::remove(folder / "gone.sh");
    fs::remove_all(folder / "closed");
    fs::remove(folder / "open.txt");
    restore(id);
    for (const auto& [name, mode] : std::map<std::string, mode_t>{
             {"private.txt", 0600}, {"gone.sh", 0700}, {"closed", 0700}, {"open.txt", 0644}}) {
        struct stat status {};
        ASSERT_EQ(::stat((folder / name).c_str(), &status), 0) << name;
        EXPECT_EQ(status.st_mode & 0777, mode) << name;
    }
}

TEST_F(Project, ListsWhatARunChanged) {
    write("a.md", "old\n");
    write("b.md", "old\n");
    write(odd_name, "old\n");
    const auto id = create();
    write("a.md", "new\n");
    fs::remove(folder / "b.md");
    write(odd_name, "new\n");
    write("new/x.md", "x\n");
    const auto found = list_restore_point_changes(profile, folder, id);
    EXPECT_THAT(by_path(found), ElementsAre(Pair(odd_name, "M"), Pair("a.md", "M"), Pair("b.md", "D"),
                                            Pair("new/x.md", "A")));
    EXPECT_THAT(found.diff, HasSubstr("-old\n+new\n"));
    EXPECT_EQ(restore(id).files, 4u);
}

TEST_F(Project, MarksATruncatedDiff) {
    write("a former one.txt", std::string(20 << 20, 'x'));
    const auto id = create();
    fs::remove(folder / "a former one.txt");
    std::string text;
    while (text.size() < 2'000'000)
        text += "Žluťoučký kůň\n";
    write("long.txt", text);
    write("a longer one.txt", std::string(20 << 20, 'x'));
    write("short.txt", "What people want to read\n");
    const auto diff = list_restore_point_changes(profile, folder, id).diff;
    EXPECT_THAT(diff, HasSubstr("+What people want to read\n"));
    EXPECT_LE(diff.size(), max_diff_bytes + truncation_marker.size());
    EXPECT_GT(diff.size(), max_diff_bytes);
    EXPECT_TRUE(diff.ends_with(truncation_marker));
    EXPECT_TRUE(base::is_utf8(diff));
}

TEST_F(Project, ReportsOmittedAndExcludedFiles) {
    write(".gitignore",
          "ignored/\n*.log\n*.md\n*.MD\n*.json\n/README\n/report.pdf\n/my-token.txt\n/Passwords.csv\n");
    write("big.md", std::string((8 << 20) + 1, 'x'));
    write("fits.md", std::string(8 << 20, 'x'));
    write("Notes.MD", "taken");
    write("ignored/deep/notes.txt", "taken");
    write("ignored/deep/tool.bin", "left out");
    write("ignored/Build/notes.md", "left out");
    write("ignored/.cache/a.md", "left out");
    make_repository("lone", false);
    write("lone/.env", "left out");
    for (const char* name : {"README", "report.pdf", ".env.local", "env.production.json", "my-token.txt",
                             "Passwords.csv", "data.sqlite3", "node_modules/x/index.js"}) {
        write(name, "left out");
    }
    const auto id = create();
    const auto summary = summarize_restore_point_coverage(profile, folder, id);
    EXPECT_EQ(summary["includedIgnored"], 3);
    EXPECT_EQ(summary["includedIgnoredBytes"], (8 << 20) + 10);
    EXPECT_EQ(summary["omittedCount"], 1);
    EXPECT_EQ(summary["omitted"], Json::parse(R"([{"path": "big.md", "reason": "file-limit"}])"));
    EXPECT_THAT(
        summary["excluded"].get<std::vector<std::string>>(),
        UnorderedElementsAre("README", "report.pdf", ".env.local", "env.production.json", "my-token.txt",
                             "Passwords.csv", "data.sqlite3", "node_modules", "ignored/deep/tool.bin",
                             "ignored/Build", "ignored/.cache", "lone/.git", "lone/.env"));
}

TEST_F(Project, ReportsLostFilesThatNoRestorePointContains) {
    write(".gitignore", "*.log\n*.md\n");
    write("big.md", std::string((8 << 20) + 1, 'x'));
    for (const char* name : {"customers.db", "customers.db-wal", ".env", "server.key", "run.log", "old.log"})
        write(name, "before");
    const auto id = create();
    EXPECT_THAT(list_restore_point_changes(profile, folder, id).lost, IsEmpty());
    for (const char* name : {"customers.db", "customers.db-wal", "old.log", "big.md"})
        fs::remove(folder / name);
    write(".env", "changed since");
    write("run.log", "changed since");

    const Changes changes = list_restore_point_changes(profile, folder, id);
    EXPECT_THAT(changes.files, IsEmpty());
    std::vector<std::string> lost;
    for (const Change& change : changes.lost)
        lost.push_back(change.status + " " + change.path);
    EXPECT_THAT(lost, UnorderedElementsAre("D customers.db", "D old.log", "D big.md", "M .env"));
}

TEST_F(Project, IncludesSmallerIgnoredFilesIfABigOneExceedsTheLimit) {
    write(".gitignore", "*.txt\n");
    for (int i = 0; i < 9; ++i)
        write("f" + std::to_string(i) + ".txt", std::string(7'500'000, 'x'));
    write("g.txt", "small");
    const auto summary = summarize_restore_point_coverage(profile, folder, create());
    EXPECT_EQ(summary["includedIgnored"], 9);
    EXPECT_EQ(summary["omitted"][0]["path"], "f8.txt");
    EXPECT_EQ(summary["omitted"][0]["reason"], "total-limit");
}

TEST_F(Project, OmitsAnIgnoredFileOnceItIsTooBig) {
    write(".gitignore", "*.txt\n");
    write("data.txt", "small");
    const auto first = create();
    write("data.txt", std::string((8 << 20) + 1, 'x'));
    const auto second = create();
    EXPECT_EQ(summarize_restore_point_coverage(profile, folder, second)["omittedCount"], 1);
    write("data.txt", "other");
    EXPECT_THAT(changes(second), IsEmpty());
    EXPECT_EQ(restore(second).files, 0u);
    EXPECT_EQ(read("data.txt"), "other");
    // The first restore point still contains the file.
    restore(first);
    EXPECT_EQ(read("data.txt"), "small");
}

// The ignore rules may change while an agent works. Files that were there before are still not the agent's.
TEST_F(Project, KeepsFilesThatWereIgnoredBeforeTheRun) {
    write(".gitignore", "data/\n*.pdf\n");
    write("data/measured.bin", "years of work");
    write("report.pdf", "signed");
    const auto id = create();
    write(".gitignore", "");
    write("data/by-the-run.bin", "x");
    EXPECT_THAT(changes(id), ElementsAre(Pair(".gitignore", "M")));
    restore(id);
    EXPECT_EQ(read("data/measured.bin"), "years of work");
    EXPECT_EQ(read("report.pdf"), "signed");
}

TEST_F(Project, DoesNotReplaceFilesThatNoRestorePointContains) {
    write("notes", "a file");
    const auto id = create();
    fs::remove(folder / "notes");
    write("notes/.env", "the only copy of a key");
    EXPECT_THAT(failure_of([&] { restore(id); }), StartsWith("notes cannot be put back"));
    EXPECT_EQ(read("notes/.env"), "the only copy of a key");
}

TEST_F(Project, RecoversFromAnInterruptedGit) {
    write("a.txt", "old");
    std::stop_source stop_source;
    stop_source.request_stop();
    const auto stop = [&] { create_restore_point(profile, folder, "stopped", stop_source.get_token()); };
    EXPECT_THROW(stop(), Failure);
    {
        const Store in_use{profile, folder};
        EXPECT_THROW(stop(), Failure);
    }
    const auto store = restore_point_store_path(profile, folder);
    std::ofstream{store / "config.lock"} << "left behind by the very first";
    const auto id = create();
    for (const char* name : {"index.lock", "HEAD.lock", "refs/heads/master.lock"}) {
        std::ofstream{store / name} << "left behind";
    }
    write("a.txt", "new");
    create();
    std::ofstream{store / "index"} << "torn by a power cut";
    restore(id);
    EXPECT_EQ(read("a.txt"), "old");
}

TEST_F(Project, HasNoTemporaryFilesAfterAKilledRestore) {
    write("a.txt", "old");
    const auto id = create();
    write("a.txt", "new");
    finish_maintenance();
    const pid_t app = ::fork();
    if (app == 0) {
        restore_folder_to_restore_point(profile, folder, id, [](const auto&) { ::_exit(0); });
        ::_exit(1);
    }
    int status = 1;
    ::waitpid(app, &status, 0);
    ASSERT_EQ(status, 0);
    ASSERT_TRUE(fs::exists(folder / ".tavrel-program-tmp"));
    recover_after_crash(profile);
    EXPECT_FALSE(fs::exists(folder / ".tavrel-program-tmp"));
    EXPECT_EQ(read("a.txt"), "new");
}

// A restore point whose index was on the disk, but not yet its files. The app has started again since then.
class PowerFailure : public Project {
  protected:
    PowerFailure() {
        for (int i = 0; i < 60; ++i)
            write("f" + std::to_string(i), std::to_string(i));
        EXPECT_TRUE(create_in_other_process());
        const auto store = restore_point_store_path(profile, folder);
        for (const auto& entry : fs::recursive_directory_iterator{store / "objects"}) {
            if (!entry.is_regular_file() || entry.path().extension() == ".idx") continue;
            fs::permissions(entry, fs::perms::owner_write, fs::perm_options::add);
            fs::resize_file(entry, entry.path().extension() == ".pack" ? 100 : 0);
        }
        std::ofstream{store / "refs/heads/master"};
    }

    bool create_in_other_process(bool is_disk_full = false) const {
        const pid_t app = ::fork();
        if (app == 0) {
            const rlimit no_bytes{0, 0};
            ::signal(SIGXFSZ, SIG_IGN);
            if (is_disk_full) ::setrlimit(RLIMIT_FSIZE, &no_bytes);
            const auto failure = failure_of([&] {
                // Unlike create(), this needs no maintenance, whose thread is missing after a fork.
                Store store{profile, folder};
                store.prepare();
                save_restore_point(store, stage(store, store.own_tree()), "Before Tavrel run 1");
            });
            ::_exit(failure == "no failure" ? 0 : 1);
        }
        int status = 1;
        ::waitpid(app, &status, 0);
        return status == 0;
    }

    void expect_whole_restore_point() const {
        const auto before = content_of(folder);
        const auto id = create();
        fs::remove_all(folder);
        restore(id);
        EXPECT_THAT(difference(before, content_of(folder)), IsEmpty());
    }
};

TEST_F(PowerFailure, DamagesNoLaterRestorePoint) {
    expect_whole_restore_point();
}

TEST_F(PowerFailure, DamagesNoLaterRestorePointEvenIfTheRecoveryWasInterrupted) {
    EXPECT_FALSE(create_in_other_process(true));
    expect_whole_restore_point();
}

TEST_F(Project, CreatesRestorePointsConcurrently) {
    for (int i = 0; i < 200; ++i)
        write("f" + std::to_string(i), std::to_string(i));
    std::vector<std::string> ids(6);
    {
        std::vector<std::jthread> runs;
        for (auto& id : ids)
            runs.emplace_back([&] { id = create(); });
    }
    for (const auto& id : ids)
        EXPECT_THAT(changes(id), IsEmpty());
}

TEST_F(Project, RejectsInvalidRestorePoints) {
    create();
    for (const auto& id : {std::string(39, 'a'), std::string(39, 'a') + "g", std::string("--output=x")})
        EXPECT_EQ(failure_of([&] { restore(id); }), "Invalid restore point");
    EXPECT_THAT(failure_of([&] { restore(std::string(40, 'a')); }), StartsWith("Restore point failed: "));
}

TEST_F(Project, PacksManyLooseObjectsAndKeepsThem) {
    // Files are packed at once, but folders are not.
    for (int i = 0; i < 401; ++i)
        write("d" + std::to_string(i) + "/file", std::to_string(i));
    const auto before = content_of(folder);
    const auto id = create();
    finish_maintenance();
    const auto store = restore_point_store_path(profile, folder);
    std::size_t loose = 0;
    for (const auto& entry : fs::recursive_directory_iterator{store / "objects"}) {
        loose += entry.path().filename().string().size() == 38;
    }
    EXPECT_LT(loose, 10u);
    fs::remove_all(folder);
    restore(id);
    EXPECT_THAT(difference(before, content_of(folder)), IsEmpty());
}

// Root may read every file, so the test starts itself again without that right.
TEST_F(Project, OmitsAndReportsUnreadableFiles) {
    if (::geteuid() == 0 && ::prctl(PR_CAPBSET_READ, CAP_DAC_OVERRIDE) == 1) {
        const auto self =
            platform::run_program({.arguments = {"setpriv", "--bounding-set=-dac_override,-dac_read_search",
                                                 platform::executable_path().string(),
                                                 "--gtest_filter=Project.OmitsAndReportsUnreadableFiles"}});
        EXPECT_EQ(self.status, 0) << self.output << self.errors;
        return;
    }
    write("a.txt", "readable");
    write("locked.txt", "unreadable", 0000);
    write("closed/in.txt", "unreadable");
    ::chmod((folder / "closed").c_str(), 0000);
    const auto id = create();
    const auto summary = summarize_restore_point_coverage(profile, folder, id);
    EXPECT_EQ(summary["omitted"], Json::parse(R"([{"path": "locked.txt", "reason": "unreadable"},
                                                  {"path": "closed", "reason": "unreadable"}])"));
    ::chmod((folder / "closed").c_str(), 0755);
    ::chmod((folder / "locked.txt").c_str(), 0644);
    write("a.txt", "changed");
    EXPECT_THAT(changes(id), ElementsAre(Pair("a.txt", "M")));
    restore(id);
    EXPECT_EQ(read("closed/in.txt"), "unreadable");
    EXPECT_EQ(read("locked.txt"), "unreadable");
}

TEST(Coverage, PreservesEveryFileName) {
    const Coverage coverage{.included = 2,
                            .bytes = 10,
                            .omitted = {{odd_name, "file-limit"}, {"b", "unreadable"}},
                            .excluded = {"node_modules", "\xff"},
                            .empty_folders = {"a/b"},
                            .uncovered = {{"\xff", 3, -1}}};
    const auto copy = decode_restore_point_coverage(encode_restore_point_coverage(coverage));
    EXPECT_EQ(copy.included, 2u);
    EXPECT_EQ(copy.omitted, coverage.omitted);
    EXPECT_EQ(copy.excluded, coverage.excluded);
    EXPECT_EQ(copy.empty_folders, coverage.empty_folders);
    EXPECT_EQ(copy.uncovered, coverage.uncovered);
    EXPECT_EQ(decode_restore_point_coverage(R"([1, 2, [["a", "file-count"]]])").omitted.at(0).path, "a");
    for (const char* text : {R"({"included":0,"bytes":0,"omitted":[]} x)", R"({"included":0,"bytes":0})",
                             R"({"included":-1,"bytes":0,"omitted":[]})", ""}) {
        EXPECT_EQ(failure_of([&] { decode_restore_point_coverage(text); }),
                  "Restore-point coverage is invalid");
    }
}

}  // namespace

}  // namespace restore_points
