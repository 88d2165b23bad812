#include "runs/routing.h"

#include <gtest/gtest.h>

#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/test_workspace.h"

using namespace store;

namespace {

constexpr const char* no_route =
    "No valid connected route. Check connections or configure the selected role and fallback.";

struct Routing : testing::Test {
    void add(const char* id, const char* method, const Json& models, const char* status = "connected") {
        save_record(db, Table::accounts,
                    {{"id", id},
                     {"method", method},
                     {"status", status},
                     {"capabilities", {"chat"}},
                     {"models", models}});
    }
    void prefer(const char* mode, const Json& roles) {
        save_record(db, Table::settings, {{"id", "routing"}, {"mode", mode}, {"roles", roles}});
    }
    // Returns "account model", or the error message.
    std::string route(const char* role, const char* account = "auto", const char* model = "") {
        try {
            const runs::Route route = runs::route_account(db, role, account, model);
            return std::string{base::text(*route.account, "id")} + ' ' + route.model;
        } catch (const Failure& failure) {
            return failure.what();
        }
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
};

TEST_F(Routing, ChoosesTheFirstSuitableAccount) {
    EXPECT_EQ(route("planning"), no_route);
    add("off", "codex", {"gpt-5"}, "not-configured");
    add("unnamed", "api", Json::array());
    EXPECT_EQ(route("planning"), "unnamed ");
    add("codex", "codex", {"gpt-5", "gpt-4"});
    add("claude", "claude-code", Json::array());
    add("empty", "ollama", Json::array());
    add("local", "ollama", {"llama"});
    EXPECT_EQ(route("planning"), "codex gpt-5");
    EXPECT_EQ(route("planning", "codex"), "codex ") << "Codex has a default model";
    EXPECT_EQ(route("planning", "local"), "local llama");
    add("unnamed", "api", Json::array(), "not-configured");
    EXPECT_EQ(route("planning", "auto", "sonnet"), "claude sonnet");
    prefer("economy", {{"planning", "local:llama"}});
    const runs::Route with_files = runs::route_account(db, "planning", "auto", "", {.files = true});
    EXPECT_EQ(base::text(*with_files.account, "id"), "codex") << "the first account that accepts files";

    prefer("economy", Json::object());
    EXPECT_EQ(route("planning"), "local llama");
    prefer("quality", Json::object());
    EXPECT_EQ(route("planning"), no_route);
    prefer("quality", {{"review", "off:gpt-5"}, {"fallback", "codex:"}, {"writing", "claude:opus"}});
    EXPECT_EQ(route("review"), "codex gpt-5");
    EXPECT_EQ(route("writing"), "claude opus");
    EXPECT_EQ(route("writing", "auto", "haiku"), "claude haiku");
}

TEST_F(Routing, SkipsAccountsThatDoNotSupportTheAgentsRights) {
    const auto route_for = [&](Rights rights, bool files = false) {
        return std::string{
            base::text(*runs::route_account(db, "planning", "auto", "", {rights, files}).account, "id")};
    };
    add("local", "ollama", {"llama"});
    EXPECT_EQ(route_for(Rights::asks), "local")
        << "no account is suitable, and this one shows what is missing";
    EXPECT_EQ(runs::accounts_for_ask_mode(db), std::vector<std::string>{});
    add("codex", "codex", {"gpt-5"});
    EXPECT_EQ(route_for(Rights::answers), "local");
    EXPECT_EQ(route_for(Rights::asks), "codex") << "an account that decides by itself is better than none";
    EXPECT_EQ(runs::accounts_for_ask_mode(db), std::vector<std::string>{"codex"});
    add("claude", "claude-code", Json::array());
    EXPECT_EQ(route_for(Rights::files), "codex");
    EXPECT_EQ(route_for(Rights::asks), "claude");
    EXPECT_EQ(route_for(Rights::answers, true), "codex");
    save_record(db, Table::settings,
                {{"id", "account-observation:claude"},
                 {"configuration", {{"method", "claude-code"}}},
                 {"authStatus", "expired"}});
    EXPECT_EQ(route_for(Rights::asks), "claude")
        << "an unavailable account that asks is better than one that doesn't";
    EXPECT_EQ(runs::accounts_for_ask_mode(db), std::vector<std::string>{"claude"});
}

TEST_F(Routing, SkipsUnavailableAccountsIfThereIsAnother) {
    add("claude", "claude-code", Json::array());
    add("codex", "codex", {"gpt-5"});
    const auto save_limit = [&](const char* kind, const char* account, const char* method, Json more) {
        more.update({{"id", std::string{kind} + ":" + account}, {"configuration", {{"method", method}}}});
        save_record(db, Table::settings, more);
    };
    const std::int64_t now = base::now_seconds();
    const Json full{{"primary", {{"usedPercent", 100}, {"resetsAt", now + 600}}}};
    save_limit("account-limit", "claude", "claude-code",
               {{"status", "rejected"}, {"resetsAt", now + 600}, {"at", now}});
    EXPECT_EQ(route("planning"), "codex gpt-5");
    save_limit("account-observation", "codex", "codex", {{"limits", {full}}, {"limitsObservedAt", now}});
    EXPECT_EQ(route("planning"), "claude ") << "both are used up, so the first one is tried again";
    save_limit("account-observation", "codex", "codex", {{"limits", {full, Json::object()}}});
    EXPECT_EQ(route("planning"), "codex gpt-5") << "only one of its models is used up";
    const Json past{{"primary", {{"usedPercent", 100}, {"resetsAt", now - 1}}}};
    save_limit("account-observation", "codex", "codex",
               {{"limits", {past}}, {"limitsObservedAt", now - 900}});
    EXPECT_EQ(route("planning"), "codex gpt-5") << "its limit was reset";
    save_limit("account-limit", "claude", "claude-code",
               {{"status", "rejected"}, {"resetsAt", now}, {"at", now - 9}});
    EXPECT_EQ(route("planning"), "claude ") << "its limit was reset";
    save_limit("account-observation", "claude", "claude-code", {{"authStatus", "expired"}});
    EXPECT_EQ(route("planning"), "codex gpt-5");
}

TEST_F(Routing, UsesTheAccountThatTheUserChose) {
    add("codex", "codex", {"gpt-5"}, "not-configured");
    add("agent", "acp", {"free", "chosen there"});
    EXPECT_EQ(route("planning", "codex", "gpt-4"), "codex gpt-4");
    EXPECT_EQ(route("planning", "agent", "anything"), "agent anything");
    EXPECT_EQ(route("planning", "nobody"), "Choose an account");
    EXPECT_EQ(route("planning", "codex", " Sonnet "),
              "The selected model belongs to another provider. Choose this account's model or its official "
              "CLI default.");
}

TEST(EconomyModel, OfCodexIsItsNewestSmallModel) {
    const auto of_codex = [](const Json& models) {
        return runs::economy_model({{"method", "codex"}, {"models", models}});
    };
    EXPECT_EQ(of_codex({"gpt-5.6", "gpt-5-mini", "gpt-5.1-codex-mini", "o4-mini", "gpt-5.1-nano"}),
              "gpt-5.1-codex-mini");
    EXPECT_EQ(of_codex({"gpt-5.9-mini", "gpt-5.10-luna"}), "gpt-5.10-luna");
    EXPECT_EQ(of_codex({"gpt-5.6"}), "");
}

// Small models of OpenCode and similar programs can belong to another company.
TEST(EconomyModel, IsNotGuessedForAcpPrograms) {
    EXPECT_EQ(runs::economy_model({{"method", "acp"}, {"models", {"local", "openai/gpt-5-mini"}}}), "");
}

}  // namespace
