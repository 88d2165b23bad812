#include "runs/next_account.h"

#include <gtest/gtest.h>

#include "accounts/record.h"
#include "base/time.h"
#include "store/records.h"
#include "store/test_workspace.h"

using runs::switch_to_next_account;
using store::Table;

namespace {

TEST(NextAccount, IsTheFirstThatMeetsTheRequirements) {
    TestWorkspace test;
    const auto db = test.lock();
    const auto save = [&](const char* id, Json account) {
        account.update({{"id", id}, {"status", account.value("status", "connected")}});
        store::save_record(*db, Table::accounts, account);
    };
    save("off", {{"method", "codex"}, {"status", "disconnected"}});
    save("reader", {{"method", "codex"}, {"execution", "project-read"}});
    save("empty", {{"method", "ollama"}, {"models", Json::array()}});
    save("service", {{"method", "api"}, {"models", {"small", "large"}}});
    save("gemini", {{"method", "gemini-cli"}});
    save("claude", {{"method", "claude-code"}});
    store::save_record(
        *db, Table::agents,
        {{"id", "ada"},
         {"fallbackAccounts", {"own", "off", "reader", "empty", "service", "gemini", "claude"}}});
    const std::string binding =
        accounts::connection_fingerprint(*store::load_record(*db, Table::accounts, "claude"));

    const auto next = [&](const Json& more) {
        Json task{{"agentId", "ada"},
                  {"accountId", "own"},
                  {"model", "large"},
                  {"accountSnapshot", {{"method", "api"}}}};
        task.update(more);
        const Json before = task;
        if (switch_to_next_account(*db, task, "limit")) return task;
        EXPECT_EQ(task, before);
        return Json{{"accountId", "none"}};
    };
    const std::tuple<Json, const char*, const char*> cases[] = {
        {{{"executionMode", "chat"}}, "service", "large"},
        {{{"executionMode", "chat"}, {"model", "unknown"}}, "service", "small"},
        {{{"executionMode", "work"}}, "gemini", ""},
        {{{"executionMode", "work"}, {"attachments", {{{"path", "/a"}}}}}, "claude", ""},
        {{{"executionMode", "work"}, {"chosenFiles", {"/a"}}}, "claude", ""},
        {{{"executionMode", "work"}, {"triedAccounts", {"gemini", "claude"}}}, "none", ""},
        {{{"nativeSkills", {"one"}}}, "none", ""},
        {{{"executionMode", "work"}, {"connectionBindings", {{{"service", "github"}}}}}, "none", ""},
        {{{"agentId", "gone"}}, "none", ""},
        {{{"teamStage", "work"}, {"teamBackups", {{{"id", "claude"}, {"binding", binding}}}}}, "claude", ""},
        {{{"teamStage", "work"}, {"teamBackups", {{{"id", "claude"}, {"binding", "other"}}}}}, "none", ""},
    };
    for (const auto& [more, account, model] : cases) {
        const Json task = next(more);
        EXPECT_EQ(task["accountId"], account) << more;
        EXPECT_EQ(base::text(task, "model"), model) << more;
    }

    const auto use_up = [&](const std::string& id, const char* method) {
        store::save_record(*db, Table::settings,
                           {{"id", "account-limit:" + id},
                            {"configuration", {{"method", method}}},
                            {"status", "rejected"},
                            {"resetsAt", base::now_seconds() + 600},
                            {"at", 1}});
        return next({{"executionMode", "work"}})["accountId"];
    };
    EXPECT_EQ(use_up("gemini", "gemini-cli"), "claude");
    EXPECT_EQ(use_up("claude", "claude-code"), "gemini")
        << "all accounts are used up, so the first one is tried again";
}

}  // namespace
