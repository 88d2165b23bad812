#include "providers/chat.h"

#include <gtest/gtest.h>

#include "accounts/api_key.h"
#include "accounts/limits.h"
#include "runs/test_profile.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "wait_until.h"

namespace providers {
namespace {

using standins::Handler;

class Chats : public testing::Test {
  protected:
    const Json messages = {{{"role", "user"}, {"content", "Hello"}}};
    TestProfile test;
    standins::Service service;
    providers::Run run{test.profile,
                       {{"id", "t"}, {"model", "m"}, {"requestMessages", messages}},
                       test.active.begin("run:t")};

    Turn ollama() {
        return chat_with_ollama(run, {{"id", "o"}, {"method", "ollama"}, {"endpoint", service.address()}});
    }
    Turn api() {
        return chat_with_service(
            run,
            {{"id", "a"}, {"method", "api"}, {"provider", "local"}, {"endpoint", service.address() + "/v1"}});
    }
};

std::string event(const std::string& content) {
    return R"(data: {"choices":[{"delta":{"content":")" + content + "\"}}]}\r\n\r\n";
}

TEST_F(Chats, StreamTheAnswer) {
    service.on("/api/chat",
               standins::streaming({"{\"message\":{\"content\":\"Hi \"}}\n\n{\"message\"",
                                    ":{\"content\":\"there\"},\"done\":true,\"prompt_eval_count\":3}"}));
    Turn turn = ollama();
    EXPECT_EQ(turn.answer, "Hi there");
    EXPECT_EQ(turn.usage, (Json{{"promptTokens", 3}, {"completionTokens", nullptr}, {"cost", nullptr}}));
    EXPECT_EQ(run.answer(), "Hi there");
    EXPECT_EQ(*base::parse_json(service.requests()[0].body),
              (Json{{"messages", messages}, {"model", "m"}, {"stream", true}}));

    run.truncate_answer();
    {
        const auto db = test.lock();
        store::save_record(*db, store::Table::accounts, {{"id", "a"}, {"method", "api"}, {"name", "A"}});
    }
    accounts::save_api_key(*test.workspace, "a", "sk-123");
    service.on("/v1/chat/completions",
               standins::streaming({": waiting\n", event("Gu"), event("ten\xC5"),
                                    "data: {\"usage\":{\"prompt_tokens\":1,",
                                    "\"completion_tokens\":2},\"choices\":[]}\ndata:[DONE]\n"}));
    turn = api();
    EXPECT_EQ(turn.answer, "Guten\xEF\xBF\xBD");
    EXPECT_EQ(turn.usage["completionTokens"], 2);
    EXPECT_EQ(net::header(service.requests()[1].headers, "Authorization"), "Bearer sk-123");
}

TEST_F(Chats, AlternateUserAndAssistantMessages) {
    const auto said = [](const char* role, const char* text) {
        return Json{{"role", role}, {"content", text}};
    };
    run.task()["requestMessages"] = {said("system", "Be kind"), said("assistant", "Welcome"),
                                     said("user", "Hello"),     said("user", "Anybody?"),
                                     said("assistant", "Yes"),  said("user", "Good")};
    service.on("*", standins::streaming({event("Hi"), "data: [DONE]\n"}));
    api();
    EXPECT_EQ(base::parse_json(service.requests()[0].body).value()["messages"],
              (Json{said("system", "Be kind"), said("user", "…"), said("assistant", "Welcome"),
                    said("user", "Hello\n\nAnybody?"), said("assistant", "Yes"), said("user", "Good")}));
}

TEST_F(Chats, KeepThePartialAnswerAfterAFailure) {
    const struct {
        Handler play;
        const char* ollama;
        const char* api;
    } cases[] = {
        {[](auto&) { return standins::Service::json({}, 429); }, "The service reports a usage limit (429)",
         "The service reports a usage limit (429)"},
        {[](auto&) { return standins::Service::json({}, 401); }, "Ollama rejected request",
         "The service answered 401. Check the API key and account permissions."},
        {[](auto&) { return standins::Service::json({}, 502); }, "Ollama rejected request",
         "The service is temporarily unavailable (502). Try again later; changing your key or model may not "
         "help."},
        {standins::streaming({"no json\n"}), "Ollama sent an invalid response",
         "The answer was cut off before the service confirmed completion"},
        {standins::streaming({"{\"error\":\"x\"}\n", "data: [DONE]\n"}), "Ollama reported a generation error",
         "The service sent no answer"},
        {standins::streaming({"{\"message\":{\"content\":\"a\"}}\n", event("a")}),
         "Ollama sent an invalid response", "The answer was cut off before the service confirmed completion"},
        {standins::endless(std::string(1 << 20, 'x')), "Provider output exceeded limit",
         "Provider output exceeded limit"},
    };
    for (const auto& [play, local, remote] : cases) {
        service.on("*", play);
        EXPECT_EQ(failure_of([&] { ollama(); }), local);
        EXPECT_EQ(failure_of([&] { api(); }), remote);
    }
    EXPECT_EQ(run.answer(), "aa");
}

TEST_F(Chats, RecognizeDifferentErrorFormats) {
    const auto within = [](const char* error) {
        return standins::streaming(
            {event("So far"), std::string{R"(data: {"error":)"} + error + "}\n\n", "data: [DONE]\n"});
    };
    const auto refused = [](const char* words) {
        return [=](auto&) { return standins::Service::json({{"error", {{"message", words}}}}, 400); };
    };
    const std::tuple<Handler, const char*, const char*> cases[] = {
        {within(R"({"code":429,"message":"Rate limit exceeded"})"), "The service reports a usage limit (429)",
         ""},
        {within(R"({"code":"server_error","message":"Provider disconnected"})"), "The answer was cut off",
         ""},
        {refused("API key not valid. Please pass a valid API key."),
         "The service answered 400. Check the API key and account permissions.", signed_out},
        {refused("This model's maximum context length is 8192 tokens"),
         "The service rejected the request (400). Check the service's API requirements.", too_long},
    };
    for (const auto& [play, sentence, kind] : cases) {
        service.on("*", play);
        try {
            api();
            ADD_FAILURE() << sentence;
        } catch (const Failure& failure) {
            EXPECT_STREQ(failure.what(), sentence);
            EXPECT_EQ(failure.kind, kind);
        }
    }
}

TEST_F(Chats, SaveTheResetTimeOfAUsageLimit) {
    const Json account{{"id", "a"}, {"method", "api"}};
    const auto accepts_work_after = [&](const char* seconds) {
        service.on("*", {net::ServerResponse{.status = 429, .headers = {{"Retry-After", seconds}}}});
        EXPECT_EQ(failure_of([&] { api(); }), "The service reports a usage limit (429)");
        return accounts::read_limits(*test.lock(), account).accepts_work;
    };
    EXPECT_TRUE(accepts_work_after("soon"));
    EXPECT_FALSE(accepts_work_after("60"));
    EXPECT_TRUE(accepts_work_after("0"));
}

TEST_F(Chats, SaveTheAnswerSoFarWhenStopped) {
    service.on("*", standins::stalling({event("so far")}));
    std::jthread user{[&] {
        wait_until([&] { return !test.events().empty(); }, "the first words");
        test.active.stop("run:t", "user");
    }};
    EXPECT_EQ(failure_of([&] { api(); }), "Run cancelled");
    // The answer is stored while it arrives, so nothing is lost when the app ends.
    EXPECT_EQ((*store::load_record(*test.lock(), store::Table::tasks, "t"))["partialOutput"], "so far");
}

}  // namespace
}  // namespace providers
