#include "accounts/profile.h"

#include <gtest/gtest.h>

#include "base/failure.h"

using namespace accounts;

namespace {

template <class Check>
std::string failure_of(Check&& check) {
    try {
        check();
        return "";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

}  // namespace

TEST(AccountProfile, IsCheckedBeforeItIsSaved) {
    const Json codex{{"id", "a-1_B"}, {"alias", " Work "}, {"method", "codex"}, {"provider", "openai"}};
    const std::pair<Json, const char*> cases[] = {
        {Json::object(), ""},
        {{{"id", "a.b"}}, "Invalid account identifier"},
        {{{"id", "é"}}, "Invalid account identifier"},
        {{{"id", std::string(81, 'a')}}, "Invalid account identifier"},
        {{{"alias", "  "}}, "Provide an account alias"},
        {{{"alias", std::string(121, ' ')}}, "Provide an account alias"},
        {{{"apiKey", nullptr}}, "Keys are stored separately, never in account metadata"},
        {{{"method", "carrier-pigeon"}}, "This connection method is not implemented yet"},
        {{{"provider", "else"}}, "Unsupported provider"},
        {{{"provider", "anthropic"}}, "Provider and connection method do not match"},
        {{{"provider", "anthropic"}, {"profile", "shared"}}, "Invalid account profile"},
        {{{"profile", 5}}, ""},
        {{{"execution", "full"}}, "Unsupported execution mode"},
        {{{"execution", nullptr}}, "Unsupported execution mode"},
        {{{"execution", "project-read"}}, ""},
        {{{"method", "api"}}, "Unsupported provider"},
        {{{"method", "api"}, {"provider", "openai-api"}, {"endpoint", "http://x"}}, ""},
    };
    for (const auto& [changes, sentence] : cases) {
        Json account = codex;
        account.update(changes);
        EXPECT_EQ(failure_of([&] { validate_account_profile(account); }), sentence) << account;
    }
}

TEST(AccountProfile, ReturnsTheUrlOfItsService) {
    const char* const at_home = "A home assistant must run on this computer, e.g. http://127.0.0.1:1234/v1";
    const char* const no_login = "The address must not contain a name, password or query";
    const struct {
        const char *provider, *endpoint, *expected;
    } cases[] = {
        {"groq", "http://ignored", "https://api.groq.com/openai/v1/"},
        {"custom", "https://Example.com/v1", "https://example.com/v1/"},
        {"custom", "https://example.com/v1#part", "https://example.com/v1/"},
        {"custom", "https://example.com/v1?x=1", no_login},
        {"custom", "https://me@example.com/v1", no_login},
        {"custom", "http://127.0.0.1/v1", "A service on the internet must use https://"},
        {"custom", "", "Enter the address of the service"},
        {"local", "http://LOCALHOST:1234", "http://localhost:1234/"},
        {"local", "http://127.1:1234/v1/", "http://127.0.0.1:1234/v1/"},
        {"local", "http://[::1]:1234/v1", "http://[::1]:1234/v1/"},
        {"local", "https://localhost:1234", at_home},
        {"local", "http://192.168.0.7:1234", at_home},
        {"acp", "", "Unsupported provider"},
    };
    for (const auto& row : cases) {
        std::string found;
        const std::string failure = failure_of([&] {
            found = validate_provider_endpoint_url({{"provider", row.provider}, {"endpoint", row.endpoint}})
                        .text();
        });
        EXPECT_EQ(found + failure, row.expected) << row.provider << " " << row.endpoint;
    }
}
