// Skills that the user gives to an agent, from the review to the run.
#include "skills/bindings.h"

#include <gmock/gmock.h>

#include "base/ids.h"
#include "runs/preparation.h"
#include "runs/test_profile.h"
#include "skills/package.h"
#include "skills/staged_packages.h"
#include "store/chats/conversations.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "tools/environments/inventory.h"

using namespace testing;
using store::Table;

namespace {

Json package(const std::string& name, const std::string& text = "the text") {
    Json files = Json::array();
    for (const auto& [path, content] : {std::pair{std::string{"SKILL.md"}, text}, {"sub/SKILL.md", "inner"}})
        files.push_back({{"path", path}, {"content", content}, {"digest", base::sha256_hex(content)}});
    return {{"name", name},
            {"path", "/skills/" + name + "/SKILL.md"},
            {"digest", skills::digest_of(files)},
            {"files", files},
            {"canApply", true}};
}

class SkillBindings : public Test {
  protected:
    SkillBindings() {
        const auto db = test.lock();
        store::save_record(*db, Table::accounts, account);
        for (const char* const agent : {"ada", "bob"})
            store::save_record(*db, Table::agents, {{"id", agent}, {"name", agent}});
        store::save_record(*db, Table::projects, {{"id", "home"}, {"name", "Home"}});
    }
    Json bind(const std::string& name, const std::string& agent = "ada", const std::string& project = "") {
        const Json all = package(name);
        return skills::bind_package(*test.lock(), account, all, base::text(all, "digest"), {agent, project});
    }
    Json request(const std::string& agent) {
        const auto db = test.lock();
        runs::Request request{.conversation = store::create_conversation(*db, "c", "", ""),
                              .account = "c",
                              .agent = agent,
                              .prompt = "Hello"};
        return runs::prepare(*db, test.profile.folder, request);
    }
    std::vector<std::string> names(const Json& of, const std::string& project = "") {
        std::vector<std::string> all;
        for (const auto& found : skills::packages_for(*test.lock(), of, {"ada", project}))
            all.emplace_back(base::text(*found, "name"));
        return all;
    }
    TestProfile test;
    Json account{{"id", "c"}, {"method", "claude-code"}, {"profile", "own"}, {"status", "connected"}};
};

TEST_F(SkillBindings, ApplyToTheirAgentProjectAndAccount) {
    bind("one");
    bind("two", "ada", "home");
    bind("three", "bob");
    EXPECT_THAT(names(account), ElementsAre("one"));
    EXPECT_THAT(names(account, "home"), ElementsAre("one", "two"));

    Json moved = account;
    moved["profile"] = "default";  // another sign-in
    EXPECT_THAT(names(moved), IsEmpty());

    const Json again = bind("one");
    environments::disable_binding(*test.lock(), "c", base::text(again, "id"));
    EXPECT_THAT(names(account), IsEmpty());
    EXPECT_EQ(bind("one")["id"], again["id"]);
    EXPECT_EQ(failure_of([&] { environments::disable_binding(*test.lock(), "d", base::text(again, "id")); }),
              "Binding belongs to another account");
}

TEST_F(SkillBindings, AreLimited) {
    const std::string full =
        "At most four active native skills per account/agent and 32 per account. Disable a binding before "
        "assigning another.";
    for (const char* const name : {"a", "b", "c", "d"})
        bind(name);
    EXPECT_EQ(failure_of([&] { bind("e"); }), full);
    EXPECT_EQ(failure_of([&] { bind("a"); }), "");
    EXPECT_EQ(failure_of([&] { bind("e", "bob"); }), "");
    EXPECT_EQ(failure_of([&] { bind("e", "nobody"); }), "Choose an existing agent and project");

    for (const char* const agent : {"1", "2", "3", "4", "5", "6", "7"}) {
        store::save_record(*test.lock(), Table::agents, {{"id", agent}});
        for (const char* const name : {"a", "b", "c", "d"})
            failure_of([&] { bind(name, agent); });
    }
    EXPECT_EQ(failure_of([&] { bind("f", "bob"); }), full);
    store::delete_record(*test.lock(), Table::agents, "7");
    EXPECT_EQ(failure_of([&] { bind("f", "bob"); }), "");
}

TEST_F(SkillBindings, RejectAPackageThatChangedSinceItsReview) {
    const auto error_of = [&](const Json& now, const char* digest) {
        return failure_of([&] { skills::bind_package(*test.lock(), account, now, digest, {"ada", ""}); });
    };
    EXPECT_EQ(error_of(package("a"), "old"), "Skill package changed since preview. Review it again.");
    Json asks_for_more = package("a");
    asks_for_more["canApply"] = false;
    EXPECT_EQ(error_of(asks_for_more, asks_for_more["digest"].get<std::string>().c_str()),
              "This skill needs additional capabilities; native activation is unavailable");
}

TEST_F(SkillBindings, AreCopiedUnchanged) {
    const Json source = bind("one");
    Json copy_request = {{"sourceBindingId", source["id"]}, {"sourceAccountId", "c"}, {"agentId", "bob"}};
    const auto copy = [&] { return skills::copy_package(*test.lock(), account, copy_request); };
    copy_request["digest"] = skills::preview_copy(*test.lock(), account, copy_request)["digest"];
    EXPECT_EQ(failure_of(copy), "Confirm the unchanged native package and target scope after preview");
    copy_request["confirmed"] = true;
    EXPECT_EQ(copy()["sourceBindingId"], source["id"]);

    Json changed = source;
    changed["files"][0]["content"] = "something else";
    store::save_record(*test.lock(), Table::settings, changed);
    EXPECT_EQ(failure_of(copy), "Stored native package integrity check failed");
}

TEST_F(SkillBindings, AreAddedToTheAgentsRequests) {
    bind("one");
    const Json task = request("ada");
    EXPECT_EQ(task["nativeSkills"][0]["name"], "one");
    EXPECT_THAT(task["requestMessages"][0]["content"].get<std::string>(),
                HasSubstr("invoke Skill with tavrel-reviewed:one."));

    store::save_record(*test.lock(), Table::agents, {{"id", "ada"}, {"name", "ada"}, {"permission", "work"}});
    EXPECT_EQ(
        failure_of([&] { request("ada"); }),
        "Reviewed skill packages are not available in work mode yet. Put the instructions in the agent's "
        "personality, or use a read-only agent.");
}

TEST_F(SkillBindings, OfInstructionsWorkForEveryAgent) {
    const auto file = test.folder.path / "home" / "CLAUDE.md";
    std::filesystem::create_directories(file.parent_path());
    base::write_file(file, "Be kind.");
    const auto preview = [&] {
        return environments::preview_item("claude-code", file.parent_path(), file, true);
    };
    const std::string digest = preview()["digest"];
    const auto apply = [&] {
        return environments::bind_instructions(*test.lock(), account, preview(), digest, {"ada", ""});
    };
    const Json first = apply();
    EXPECT_EQ(apply()["id"], first["id"]);
    base::write_file(file, "Be cruel.");
    EXPECT_EQ(failure_of(apply), "Source changed since preview. Review it again before assigning.");

    store::save_record(*test.lock(), Table::agents, {{"id", "ada"}, {"name", "ada"}, {"permission", "work"}});
    const Json task = request("ada");
    EXPECT_THAT(
        task["projectContext"].get<std::string>(),
        HasSubstr("User-reviewed instruction snapshot: CLAUDE.md\nMode: instructions only. Tools, hooks "
                  "and scripts remain disabled.\nBe kind.\nEnd of"));
    EXPECT_EQ(task["environmentBindings"][0]["digest"], digest);
}

TEST(PackageFolders, ContainOnlyReviewedFiles) {
    const TestFolder folder;
    const auto runs = folder.path / "skill-runs";
    std::filesystem::path packages_path;
    {
        const skills::PackageFolder packages{runs, Json::array({package("one")})};
        packages_path = packages.path();
        EXPECT_EQ(base::read_file(packages_path / "plugin/skills/one/SKILL.md", 99), "the text");
        EXPECT_EQ(base::read_file(packages_path / "resources.json", 99), R"({"one/sub/SKILL.md":"inner"})");
    }
    EXPECT_FALSE(std::filesystem::exists(packages_path));

    const auto error_of = [&](const Json& changed) {
        return failure_of([&] { skills::PackageFolder{runs, Json::array({changed})}; });
    };
    Json changed = package("one");
    changed["files"][0]["content"] = "another text";
    EXPECT_EQ(error_of(changed), "Native package integrity check failed");
    changed["digest"] = skills::digest_of(changed["files"]);
    EXPECT_EQ(error_of(changed), "Native file integrity check failed");
    for (const char* const path : {"../a.md", "/a.md", "a\\b.md", "C:a.md", "./a.md", ""}) {
        Json escaping = package("one");
        escaping["files"][0]["path"] = path;
        escaping["digest"] = skills::digest_of(escaping["files"]);
        EXPECT_EQ(error_of(escaping), "Invalid native file path") << path;
    }
    EXPECT_EQ(error_of(package("a/b")), "Invalid skill name");
    EXPECT_TRUE(std::filesystem::is_empty(runs));
}

}  // namespace
