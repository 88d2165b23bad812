#include "accounts/refresh.h"

#include <gtest/gtest.h>

#include "accounts/api_key.h"
#include "accounts/record.h"
#include "accounts/services.h"
#include "base/failure.h"
#include "base/time.h"
#include "net/hosts.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace accounts;
using namespace std::chrono_literals;
using standins::Service;
using store::Table;

namespace {

constexpr std::int64_t now = 1'800'000'000;

struct Refresh : testing::Test {
    Refresh() {
        for (const char* id : {"one", "two"})
            save({{"id", id},
                  {"alias", id},
                  {"method", "claude-code"},
                  {"provider", "anthropic"},
                  {"profile", "isolated"},
                  {"status", "connected"}});
        accounts.reporters["claude-code"] = {[this](const Json& account, const auto&, const auto& stop) {
                                                 ++asked;
                                                 return answer(account, stop);
                                             },
                                             35s, true};
    }
    void save(const Json& account) { save_record(*test.lock(), Table::accounts, account); }
    Json stored(Table table, const char* id) {
        const store::Record record = load_record(*test.lock(), table, id);
        return record ? *record : Json{};
    }
    Json refresh(const char* id = "one", bool force = false) {
        return refresh_account(*test.workspace, accounts, id, force);
    }
    static Json metadata_of(const char* group = "ann") {
        const Json window{{"usedPercent", 45.0}, {"resetsAt", now + 60}, {"windowDurationMins", 300}};
        return {{"plan", "max"},
                {"identityGroup", group},
                {"identityEmail", std::string{group} + "@example.org"},
                {"limits", {{{"primary", window}}}},
                {"limitsStatus", "reported"}};
    }

    TestWorkspace test;
    Accounts accounts;
    base::TestClock clock{now};
    std::function<Json(const Json&, const std::stop_token&)> answer = [](const auto&, const auto&) {
        return metadata_of();
    };
    int asked = 0;
};

}  // namespace

TEST_F(Refresh, SavesAndReusesWhatTheProgramReports) {
    const Json observation = refresh();
    EXPECT_EQ(observation["connectionStatus"], "connected");
    EXPECT_EQ(observation["limitsObservedAt"], now);
    EXPECT_EQ(stored(Table::settings, "account-observation:one")["plan"], "max");
    EXPECT_EQ(stored(Table::accounts, "one")["identityEmail"], "ann@example.org");

    clock.advance(59);
    refresh();
    EXPECT_EQ(asked, 1);
    refresh("one", true);
    EXPECT_EQ(asked, 2);
    refresh("one", true);
    EXPECT_EQ(asked, 2);
    clock.advance(-30 * 86400);  // the clock was 30 days ahead and is corrected
    refresh();
    EXPECT_EQ(asked, 3);
}

TEST_F(Refresh, KeepsTheLastFiguresAfterAFailure) {
    refresh();
    clock.advance(3600);
    answer = [](const auto&, const auto&) -> Json {
        throw Failure{"The selected Claude profile is not authenticated", signed_out};
    };
    Json observation = refresh();
    EXPECT_EQ(observation["status"], "unavailable");
    EXPECT_EQ(observation["authStatus"], "expired");
    EXPECT_EQ(observation["plan"], "max");
    EXPECT_EQ(observation["observedAt"], now);
    EXPECT_EQ(observation["limits"][0]["primary"]["usedPercent"], 45);

    clock.advance(3600);
    accounts.reporters["claude-code"].timeout = 0s;
    answer = [](const auto&, const std::stop_token& stop) -> Json {
        base::wait(1min, stop);
        throw Failure{"stopped"};
    };
    observation = refresh();
    EXPECT_EQ(observation["error"], "Official metadata request timed out");
    EXPECT_EQ(observation["authStatus"], "unknown");

    Json account = stored(Table::accounts, "one");
    account["profile"] = "default";
    save(account);
    EXPECT_TRUE(refresh()["plan"].is_null());  // the old figures belong to another sign-in
}

// The download can take half an hour on a slow connection, so nothing may wait for it.
TEST_F(Refresh, DownloadsAMissingProgramInTheBackground) {
    bool is_there = false;
    answer = [&](const auto&, const auto&) {
        if (!is_there) throw Failure{"it is coming", lacks_program};
        return metadata_of();
    };
    int noted = 0;
    accounts.request_program_fetch = [&] { ++noted; };
    const auto fetch = [&] { return fetch_missing_programs(*test.workspace, accounts, {}); };
    const auto known = [&] { return stored(Table::settings, "account-observation:one"); };
    Reporter& reporter = accounts.reporters["claude-code"];
    reporter.fetch_program = [](const auto&) { throw Failure{"retry when online"}; };
    EXPECT_FALSE(fetch());
    EXPECT_EQ(refresh()["error"], "it is coming");
    EXPECT_EQ(known()["program"], "coming");
    EXPECT_EQ(noted, 1);
    EXPECT_TRUE(fetch());
    EXPECT_EQ(known()["program"], "missing");
    EXPECT_EQ(known()["error"], "retry when online");
    EXPECT_FALSE(fetch());

    clock.advance(3600);
    refresh();
    reporter.fetch_program = [&](const std::stop_token& stop) {
        accounts.locks.lock_for_deletion("one");  // the user removes the account
        EXPECT_TRUE(stop.stop_requested());
        throw Failure{"stopped"};
    };
    EXPECT_FALSE(fetch());
    reporter.fetch_program = [&](const auto&) { is_there = bool{accounts.locks.try_lock("one")}; };
    EXPECT_TRUE(fetch());
    EXPECT_EQ(known()["plan"], "max");
    EXPECT_FALSE(known().contains("program"));

    is_there = false;
    clock.advance(3600);
    refresh();
    reporter.fetch_program = [&](const auto&) {
        is_there = true;  // the user has updated their own program
        clock.advance(60);
        refresh();
        throw Failure{"retry when online"};
    };
    fetch();
    EXPECT_FALSE(known().contains("program"));
}

TEST_F(Refresh, DiscardsTheResultIfTheAccountHasChanged) {
    answer = [this](const Json& asked, const auto&) {
        Json account = asked;
        account["alias"] = "Mine";
        save(account);
        return metadata_of();
    };
    EXPECT_EQ(failure_of([&] { refresh(); }), "Account configuration changed during refresh; retry");
    EXPECT_TRUE(stored(Table::settings, "account-observation:one").is_null());
    EXPECT_EQ(failure_of([&] { refresh("three"); }), "Account not found");
}

TEST_F(Refresh, DetectsAccountsOfTheSameUser) {
    refresh("one");
    EXPECT_EQ(refresh("two")["duplicateOf"], "one");
    EXPECT_EQ(stored(Table::accounts, "two")["status"], "not-configured");
    clock.advance(3600);
    EXPECT_TRUE(refresh("one")["duplicateOf"].is_null());
    answer = [](const auto&, const auto&) { return metadata_of("ben"); };
    EXPECT_EQ(refresh("two")["connectionStatus"], "connected");

    // A partial identity doesn't prove that the account belongs to somebody else now.
    clock.advance(3600);
    answer = [](const auto&, const auto&) {
        Json half = metadata_of("half");
        half["identityIsPartial"] = true;
        return half;
    };
    refresh("two");
    EXPECT_EQ(stored(Table::accounts, "two")["verifiedIdentityGroup"], "ben");
}

TEST_F(Refresh, RunsInTheBackgroundOnceAnHour) {
    const auto refresh_due = [&] { refresh_due_accounts(*test.workspace, accounts, {}); };
    const auto busy = accounts.locks.lock("two");
    refresh_due();
    EXPECT_EQ(asked, 1);  // the busy account waits for the next round
    clock.advance(3599);
    refresh_due();
    EXPECT_EQ(asked, 1);
    clock.advance(1);
    refresh_due();
    EXPECT_EQ(asked, 2);
    refresh_in_next_round(*test.lock(), "one");  // as after a run that reached its limit
    refresh_due();
    EXPECT_EQ(asked, 3);
    for (const char* id : {"one", "two"})
        delete_record(*test.lock(), Table::accounts, id);

    Service service;
    standins::redirect(net::service_origin("mistral"), service.address());
    const auto offer = [&](const Json& models) { service.on("/v1/models", {{"data", models}}); };
    save({{"id", "key"},
          {"alias", "Key"},
          {"method", "api"},
          {"provider", "mistral"},
          {"status", "connected"},
          {"models", {"b", "a", "z"}}});
    save_api_key(*test.workspace, "key", "secret");
    Json account = stored(Table::accounts, "key");
    account["status"] = "connected";
    save(account);
    offer({{{"id", "a"}}, {{"id", "b"}}, {{"id", "c"}}});
    refresh_due();
    EXPECT_EQ(stored(Table::accounts, "key")["models"], Json::array({"b", "a", "c"}));
    refresh_due();
    EXPECT_EQ(service.requests().size(), 1);
}

TEST(Balance, IsReadFromEachServicesReply) {
    struct Case {
        const char* provider;
        Json answer;
        const char* balance;  // null: none
        double percent;       // -1: no limit
        const char* error;
    };
    const Json credits{{"data", {{"total_credits", 20}, {"total_usage", 5}}}};
    const Case cases[] = {
        {"deepseek",
         {{"balance_infos", {{{"total_balance", "110.5"}, {"currency", "CNY"}}}}},
         "110.50 CNY",
         -1,
         nullptr},
        {"deepseek", {{"balance_infos", Json::array()}}, nullptr, -1, nullptr},
        {"moonshot", {{"data", {{"available_balance", 7.2}}}}, "7.20 USD", -1, nullptr},
        {"openrouter", {{"data", {{"limit", 10}, {"usage", 2.5}}}}, "7.50 USD", 25, nullptr},
        {"openrouter", {{"data", {{"limit", 10}, {"usage", 12}}}}, "0.00 USD", 100, nullptr},
        {"openrouter", {{"data", {{"limit", nullptr}}}}, "15.00 USD", 25, nullptr},
        {"openrouter", nullptr, nullptr, -1, "Balance not available (HTTP 401)"},
        {"mistral", {}, nullptr, -1, "This service does not report a balance or limit"},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(std::string{one.provider} + one.answer.dump());
        Service service;
        standins::redirect(net::service_origin(one.provider), service.address());
        service.on("/api/v1/credits", credits);
        for (const char* path : {"/user/balance", "/v1/users/me/balance", "/api/v1/key"})
            service.on(path, {Service::json(one.answer, one.error ? 401 : 200)});
        const Json metadata = observe_service({{"provider", one.provider}}, "key", {});
        EXPECT_EQ(metadata.value("balance", Json{}), one.balance ? Json(one.balance) : Json{});
        EXPECT_EQ(metadata.value("limitsError", Json{}), one.error ? Json(one.error) : Json{});
        EXPECT_EQ(metadata["limitsStatus"], one.percent < 0 ? "not-reported" : "reported");
        if (one.percent < 0) continue;
        EXPECT_EQ(metadata["limits"][0]["primary"]["usedPercent"], one.percent);
    }
    EXPECT_EQ(observe_service({{"provider", "deepseek"}}, std::nullopt, {})["limitsError"],
              "No API key saved");
}
