// Repositories with settings of somebody else, as a project's page and its agents read them.
#include <gmock/gmock.h>

#include "app/headless.h"
#include "base/text.h"
#include "folders/repository_programs.h"
#include "platform/child.h"
#include "restore_points/maintenance.h"
#include "restore_points/restore_points.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

namespace fs = std::filesystem;

constexpr const char* preamble = R"(
    export GIT_AUTHOR_NAME=Ann GIT_AUTHOR_EMAIL=a@example.org GIT_COMMITTER_NAME=Ann GIT_COMMITTER_EMAIL=a@example.org
    new() { git init -q -b main "$@"; }
    save() { git add -A; git commit -qm "$1"; }
)";

struct Repositories : Test {
    std::string shell(const fs::path& folder, const std::string& script) const {
        const auto outcome = platform::run_program(
            {.arguments = {"sh", "-ec", preamble + script, "sh", ran.string()}, .folder = folder});
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        return outcome.output;
    }
    fs::path make(const std::string& name, const std::string& script) const {
        fs::create_directories(top / name);
        shell(top / name, script);
        return top / name;
    }
    Json state_of(const fs::path& folder) {
        return app.call("dev_tools", {{"action", "git"}, {"folder", folder.string()}});
    }
    TestFolder test;
    const fs::path top = fs::canonical(test.path);
    const fs::path ran = top / "ran";
    HeadlessApp app;
};

// Each repository names a program in another way. Plain git would start it for a mere status query.
TEST_F(Repositories, RunNoProgramsFromTheirSettings) {
    const std::string project = "new .; echo one > a; echo '* filter=own' > .gitattributes; save first;";
    const std::string traps[][2] = {
        {"clean", "git config filter.own.clean \"touch $1; cat\""},
        {"process", "git config filter.own.process \"touch $1; false\""},
        {"included",
         "printf '[filter \"own\"]\\n\\tclean = \"touch %s; cat\"\\n' $1 > more; "
         "git config include.path ../more"},
        {"watcher", "git config core.fsmonitor \"touch $1; false\""},
        {"hook",
         "printf '#!/bin/sh\\ntouch %s' $1 > .git/hooks/post-index-change; "
         "chmod +x .git/hooks/post-index-change"},
        {"signature",
         "printf '#!/bin/sh\\ntouch %s' $1 > gpg; chmod +x gpg; git config gpg.program ./gpg; "
         "git config log.showSignature true; "
         "git reset -q --soft $(git cat-file commit HEAD | "
         "sed '/^committer/a gpgsig -----BEGIN PGP SIGNATURE-----\\n x\\n -----END PGP SIGNATURE-----' | "
         "git hash-object -t commit -w --stdin)"},
        {"missing objects",
         "git config extensions.partialClone far; git config remote.far.promisor true; "
         "git config remote.far.url $PWD; git config remote.far.uploadpack \"touch $1; false\"; "
         "rm -f .git/objects/$(git rev-parse HEAD^{tree} | sed 's,^..,&/,')"},
        {"inside",
         "new inner; cd inner; echo '* filter=own' > .gitattributes; save inner; cd ..; "
         "git add inner 2>&1; cd inner; git config filter.own.clean \"touch $1; cat\""},
        {"elsewhere",
         "mv .git ../place; echo 'gitdir: ../place' > .git; "
         "git config filter.own.clean \"touch $1; cat\""},
        {"top",
         "mv .git/* .; rmdir .git; git config core.bare false; git config core.worktree $PWD; "
         "git config core.fsmonitor \"touch $1; false\""},
    };
    for (const auto& [name, trap] : traps) {
        SCOPED_TRACE(name);
        const fs::path folder = make(name, project + trap);
        const std::string touch = "find . -name .gitattributes -exec touch -d '1 minute ago' {} +;";
        shell(folder, touch + "(git status; git log) > /dev/null 2>&1 || true");
        ASSERT_TRUE(fs::remove(ran)) << "the trap must work with plain git";

        shell(folder, touch);
        const Json state = state_of(folder);
        const auto point = restore_points::create_restore_point(top / "profile", folder, "Before");
        shell(folder, touch);
        restore_points::list_restore_point_changes(top / "profile", folder, point);
        EXPECT_FALSE(fs::exists(ran));
        EXPECT_EQ(state["repo"], name != "top");
        EXPECT_THAT(folders::programs_in_repository(folder, top / "profile"),
                    Contains(HasSubstr(ran.string())));
        EXPECT_THAT(folders::programs_in_repository(folder, top / "profile"), Not(IsEmpty()));
        EXPECT_FALSE(fs::exists(ran));
    }
    restore_points::finish_maintenance();
    EXPECT_THAT(fs::directory_iterator(top / "profile" / "repository-views"), fs::directory_iterator{});
}

TEST_F(Repositories, AreReadInEveryFormat) {
    const std::string project = "new .; echo one > 'příliš žluť.md'; save first;";
    const std::string change = "; echo two >> 'příliš žluť.md'";
    const Json changed = {{{"status", "M"}, {"path", "\"příliš žluť.md\""}}};
    struct Form {
        std::string name, script;
        Json expected;
    };
    const Form forms[] = {
        {"plain",
         project + "git config core.hooksPath .husky" + change,
         {{"branch", "main"}, {"changes", changed}, {"ahead", nullptr}}},
        {"branch",
         project + "git switch -qc 'feature/a.b \"c\"' 2> /dev/null || git switch -qc feature/a.b" + change,
         {{"branch", "feature/a.b"}, {"changes", changed}}},
        {"detached",
         project + "git checkout -q --detach" + change,
         {{"branch", "HEAD"}, {"changes", changed}}},
        {"fresh",
         "new .; echo one > a",
         {{"branch", "main"}, {"changes", {{{"status", "??"}, {"path", "a"}}}}}},
        {"sha256",
         "new . --object-format=sha256; echo one > 'příliš žluť.md'; save first" + change,
         {{"branch", "main"}, {"changes", changed}}},
        {"split", project + "git update-index --split-index" + change, {{"changes", changed}}},
        {"clone",
         "git clone -q --depth 1 file://$PWD/../plain .; git commit -q --allow-empty -m second" + change,
         {{"branch", "main"}, {"ahead", 1}, {"behind", 0}, {"changes", changed}}},
        {"tree",
         "git -C ../plain worktree add -q -b other $PWD" + change,
         {{"branch", "other"}, {"changes", changed}}},
        {"with module",
         project + "git -c protocol.file.allow=always submodule --quiet add ../plain module; save second; "
                   "cd module; echo > b; save third",
         {{"changes", {{{"status", "M"}, {"path", "module"}}}}}},
    };
    for (const auto& [name, script, expected] : forms) {
        SCOPED_TRACE(name);
        const fs::path folder = make(name, script);
        Json state = state_of(folder);
        EXPECT_TRUE(state["repo"]);
        for (const auto& [member, value] : expected.items())
            EXPECT_EQ(state[member], value) << member;
        EXPECT_EQ(state["commits"].size(), name == "fresh"                            ? 0
                                           : name == "clone" || name == "with module" ? 2
                                                                                      : 1);
        EXPECT_THAT(folders::programs_in_repository(folder, top / "profile"), IsEmpty());
    }
    fs::create_directories(top / "plain" / "below");
    EXPECT_EQ(state_of(top / "plain" / "below")["branch"], "main");
    EXPECT_FALSE(state_of(top)["repo"]);
}

}  // namespace
