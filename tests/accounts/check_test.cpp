#include "accounts/check.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

#include "accounts/api_key.h"
#include "accounts/record.h"
#include "accounts/services.h"
#include "base/failure.h"
#include "net/hosts.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace accounts;
using namespace std::chrono_literals;
using standins::Service;
using store::Table;

namespace {

constexpr const char* secret = "sk-very-secret-0123456789";

std::string failure_of(const std::function<void()>& work) {
    try {
        work();
        return "";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

// A workspace with one account. `service` stands in for the provider's API.
struct AccountCheck : testing::Test {
    AccountCheck() {
        set_timeout(1min);
        save({{"id", "one"},
              {"method", "api"},
              {"provider", "mistral"},
              {"alias", "Work"},
              {"status", "connected"}});
        standins::redirect(net::service_origin("mistral"), service.address());
    }
    void set_timeout(std::chrono::milliseconds time) {
        accounts.discover_by_method["api"] = [time](const Json& account, const auto& key, const auto& stop) {
            return discover_service(account, key, stop, time);
        };
    }
    void save(const Json& account) { save_record(*test.lock(), Table::accounts, account); }
    Json stored() { return *load_record(*test.lock(), Table::accounts, "one"); }
    Json check() { return check_account(*test.workspace, accounts, "one"); }
    void expect_failure(const char* sentence) {
        const Json account = check();
        EXPECT_EQ(account["status"], "disconnected") << sentence;
        EXPECT_EQ(account["diagnostics"], sentence);
        EXPECT_EQ(account["capabilities"], Json::array());
    }

    TestWorkspace test;
    Service service;
    Accounts accounts;
};

}  // namespace

TEST_F(AccountCheck, ConnectsWithASavedKeyWithoutExposingIt) {
    save_record(*test.lock(), Table::settings, {{"id", "account-observation:one"}, {"balance", "7.20 USD"}});
    save_record(*test.lock(), Table::settings, {{"id", "account-limit:one"}, {"status", "rejected"}});
    save_api_key(*test.workspace, "one", std::string{"  "} + secret + "\n");
    EXPECT_EQ(stored()["status"], "not-configured");
    EXPECT_FALSE(load_record(*test.lock(), Table::settings, "account-observation:one"));
    EXPECT_FALSE(load_record(*test.lock(), Table::settings, "account-limit:one"));
    service.on("/v1/models",
               Json::parse(R"({"data": [{"id": "text-embed-3"}, {"id": "large"}, {"id": "small"}]})"));

    save_record(*test.lock(), Table::settings,
                {{"id", "account-observation:one"}, {"authStatus", "expired"}});  // as noted by a run
    const Json account = check();
    EXPECT_EQ(account["status"], "connected");
    EXPECT_FALSE(load_record(*test.lock(), Table::settings, "account-observation:one"));
    EXPECT_EQ(account["models"], Json::parse(R"(["large", "small", "text-embed-3"])"));
    EXPECT_EQ(account["capabilities"], Json::array({"chat"}));
    EXPECT_TRUE(account["lastSuccess"].is_number());
    EXPECT_EQ(account, stored());
    EXPECT_EQ(service.requests()[0].header("authorization"), std::string{"Bearer "} + secret);

    EXPECT_EQ(account.dump().find(secret), std::string::npos);
    EXPECT_EQ(load_record(*test.lock(), Table::settings, "api-key:one")->dump().find(secret),
              std::string::npos);
    for (const auto& file : std::filesystem::recursive_directory_iterator(test.folder.path)) {
        std::ifstream bytes{file.path(), std::ios::binary};
        const std::string content{std::istreambuf_iterator{bytes}, {}};
        EXPECT_EQ(content.find(secret), std::string::npos) << file.path();
    }
}

TEST_F(AccountCheck, ReportsWhatIsWrongWithAService) {
    save_api_key(*test.workspace, "one", secret);
    const std::pair<standins::Handler, const char*> answers[] = {
        {standins::endless(std::string(100'000, '[')), "Invalid answer from the service"},
        {[](const auto&) { return Service::json("no list", 401); }, "The service refused this key"},
        {[](const auto&) { return Service::json("API key not valid.", 400); },
         "The service refused this key"},
        {[](const auto&) { return Service::json("no list", 400); }, "The service answered 400"},
        {[](const auto&) { return Service::json(secret, 429); }, "The service answered 429"},
        {[](const auto&) { return net::make_response("text/html", std::string(5 << 20, ' '), 500); },
         "The service answered 500"},
        {[](const auto&) { return net::make_response("text/plain", "hello"); },
         "Invalid answer from the service"},
    };
    for (const auto& [play, sentence] : answers) {
        service.on("/v1/models", play);
        expect_failure(sentence);
    }
    const standins::RawPort refusing{std::nullopt};
    standins::redirect(net::service_origin("mistral"), refusing.address());
    expect_failure("The service is unreachable");
    const standins::RawPort closing{""};
    standins::redirect(net::service_origin("mistral"), closing.address());
    expect_failure("The service is unreachable");
    const standins::RawPort malformed{std::string{"I am no web service. "} + secret};
    standins::redirect(net::service_origin("mistral"), malformed.address());
    expect_failure("Invalid answer from the service");

    standins::redirect(net::service_origin("mistral"), service.address());
    service.on("/v1/models", standins::silent());
    set_timeout(50ms);
    expect_failure("The service is unreachable");
    save_api_key(*test.workspace, "one", "");
    expect_failure("Enter the API key");
    const Json of_another_computer{{"id", "api-key:one"}, {"key", "sealed:bm90IG91cnM="}};
    save_record(*test.lock(), Table::settings, of_another_computer);
    expect_failure("Enter the API key");
}

TEST_F(AccountCheck, KeepsChangesMadeDuringTheCheck) {
    const auto while_checking = [&](const std::function<void()>& change) {
        service.on("/v1/models", [change](const auto&) {
            change();
            return Service::json({{"data", Json::array()}});
        });
        return failure_of([&] { check(); });
    };
    const auto set = [&](const char* member, const char* value) {
        return [this, member, value] {
            Json account = stored();
            account[member] = value;
            save(account);
        };
    };
    const char* const refused =
        "Account profile changed during its connection check. Check the new profile separately.";
    save_api_key(*test.workspace, "one", "old");
    EXPECT_EQ(while_checking([&] { save_api_key(*test.workspace, "one", "new"); }), refused);
    EXPECT_EQ(stored()["status"], "not-configured");
    EXPECT_EQ(load_api_key(*test.lock(), "one"), "new");

    EXPECT_EQ(while_checking(set("profile", "default")), refused);
    EXPECT_EQ(while_checking(set("alias", "Home")), "");
    EXPECT_EQ(stored()["alias"], "Home");
    EXPECT_EQ(while_checking([&] { delete_record(*test.lock(), Table::accounts, "one"); }),
              "Account not found");
    EXPECT_FALSE(load_record(*test.lock(), Table::accounts, "one"));
}

TEST_F(AccountCheck, ConnectsToServicesWithoutAModelList) {
    save_api_key(*test.workspace, "one", secret);
    EXPECT_EQ(check()["diagnostics"],
              "Connected. This service does not list its models, so enter the model name.");
    EXPECT_FALSE(stored().contains("models"));
    standins::redirect(net::service_origin("perplexity"), service.address());
    EXPECT_EQ(discover_service({{"provider", "perplexity"}}, "k")["models"][0], "sonar");
    discover_service({{"provider", "local"}, {"endpoint", service.address()}}, std::nullopt);
    EXPECT_EQ(service.requests().back().header("authorization"), "");
}

TEST_F(AccountCheck, ListsLocalAndRemoteOllamaModels) {
    const auto ask = [&](const char* body) {
        service.on("/api/tags", Json::parse(body));
        return discover_ollama({{"method", "ollama"}, {"endpoint", service.address()}});
    };
    EXPECT_EQ(ask(R"({"models": [{"name": "nomic-embed-text"}, {"name": "llama"}, {"size": 1}]})")["models"],
              Json::array({"llama", "nomic-embed-text"}));
    EXPECT_EQ(ask(R"({"models": []})")["models"], Json::array());
    const Json mixed = ask(
        R"({"models": [{"name": "big-cloud", "remote_host": "https://ollama.com:443"}, {"name": "llama"}]})");
    EXPECT_EQ(mixed["models"], Json::array({"llama", "big-cloud"}));
    EXPECT_EQ(mixed["remoteModels"], Json::array({"big-cloud"}));
    EXPECT_EQ(failure_of([&] { ask(R"({"models": {}})"); }), "No model catalog");
    EXPECT_EQ(failure_of([] {
                  discover_ollama({{"endpoint", "https://example.com"}});
              }),
              "Only credential-free HTTP loopback endpoints are supported");
}

TEST(GeminiKey, IsInvalidOnlyIfGoogleRejectsIt) {
    Service service;
    standins::redirect(net::service_origin("gemini"), service.address());
    const auto answer = [&](int status, const char* message) {
        service.on("/v1beta/openai/models",
                   {Service::json(Json::array({{{"error", {{"message", message}}}}}), status)});
        return failure_of([] { EXPECT_TRUE(list_gemini_models(secret).is_null()); });
    };
    EXPECT_EQ(answer(400, "API key not valid. Please pass a valid API key."), "The service refused this key");
    EXPECT_EQ(answer(403, "Forbidden"), "The service refused this key");
    EXPECT_EQ(answer(400, "User location is not supported"), "");
    EXPECT_EQ(answer(503, "Overloaded"), "");
}

TEST_F(AccountCheck, RejectsTextThatIsNotAnApiKey) {
    for (const std::string& key :
         {std::string{"two words"}, std::string{"a\xC2\xA0z"}, std::string(1001, 'k')})
        EXPECT_EQ(failure_of([&] { save_api_key(*test.workspace, "one", key); }),
                  "This does not look like an API key");
    EXPECT_EQ(failure_of([&] { save_api_key(*test.workspace, "two", "k"); }), "Account not found");
    save_api_key(*test.workspace, "one", std::string(1000, 'k'));
    EXPECT_EQ(load_api_key(*test.lock(), "one"), std::string(1000, 'k'));
}

TEST_F(AccountCheck, ExpiredSignInDropsObservationsOfAnotherConnection) {
    const std::string row = "account-observation:one";
    const auto note = [&](const std::string& binding) {
        save({{"id", "one"}, {"method", "claude-code"}, {"status", "connected"}});
        save_record(*test.lock(), Table::settings, {{"id", row}, {"binding", binding}, {"plan", "max"}});
        mark_sign_in_expired(*test.lock(), "one");
        EXPECT_EQ(stored()["status"], "disconnected");
        return *load_record(*test.lock(), Table::settings, row);
    };
    EXPECT_EQ(note(connection_fingerprint({{"method", "claude-code"}}))["plan"], "max");
    EXPECT_FALSE(note("of the program before").contains("plan"));
}
