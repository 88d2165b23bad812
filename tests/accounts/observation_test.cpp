#include "accounts/observation.h"

#include <gmock/gmock.h>

#include "accounts/models.h"
#include "accounts/reports.h"

using namespace accounts;
using testing::ElementsAre;

namespace {

Json limits(const Json& used) {
    return Json::array({Json{{"primary", {{"usedPercent", used}}}}});
}

}  // namespace

TEST(Observation, KeepsTheLastLimitsWithTheirTime) {
    const Json earlier{{"limits", limits(40)}, {"limitsObservedAt", 5}, {"observedAt", 6}};
    Json reported{
        {"status", "reported"}, {"limitsStatus", "reported"}, {"limits", limits(50)}, {"observedAt", 9}};
    Json silent{
        {"status", "reported"}, {"limitsStatus", "not-reported"}, {"limits", nullptr}, {"observedAt", 9}};
    Json failed{{"status", "unavailable"}, {"observedAt", 9}};
    Json nothing_known = silent;
    for (Json* observation : {&reported, &silent, &failed})
        carry_forward_usage_limits(*observation, earlier);
    carry_forward_usage_limits(nothing_known, {{"limits", limits(nullptr)}, {"observedAt", 6}});
    EXPECT_EQ(reported["limitsObservedAt"], 9);
    EXPECT_EQ(silent["limits"], limits(40));
    EXPECT_EQ(silent["limitsObservedAt"], 5);
    EXPECT_TRUE(failed["limitsObservedAt"].is_null());
    EXPECT_TRUE(nothing_known["limits"].is_null());

    EXPECT_EQ(
        normalize_limit_window({{"usedPercent", 120}, {"resetsAt", 1.5e9}, {"windowDurationMins", 300}}),
        (Json{{"usedPercent", nullptr}, {"resetsAt", nullptr}, {"windowDurationMins", 300}}));
    EXPECT_TRUE(normalize_limit_window("5h").is_null());
}

TEST(Observation, MakesAnAccountConnected) {
    const Json old_models = Json::array({"old"});
    const Json account{{"method", "codex"}, {"models", old_models}};
    Json observation{{"status", "reported"}, {"observedAt", 9}, {"modelCatalogStatus", "catalog"}};
    observation["models"] =
        Json::parse(R"([{"id": "b", "efforts": ["low"]}, {"id": "a", "efforts": []}, 7])");
    const Json connected = build_connected_account(account, observation);
    EXPECT_EQ(connected["status"], "connected");
    EXPECT_EQ(connected["models"], Json::parse(R"(["b", "a"])"));
    EXPECT_EQ(connected["modelEfforts"], Json::parse(R"({"b": ["low"]})"));

    observation["modelCatalogStatus"] = "not-reported";
    EXPECT_EQ(build_connected_account(account, observation)["models"], old_models);
    observation["authStatus"] = "expired";
    EXPECT_TRUE(build_connected_account(account, observation).is_null());
    EXPECT_TRUE(build_connected_account({{"method", "api"}}, {{"status", "reported"}}).is_null());
}

TEST(Models, AreReadAndKeepTheUsersOrder) {
    const Json answer =
        Json::parse(R"({"data": [7, {"name": "x"}, {"id": "models/models/gemini"}, {"id": "models/"}]})");
    EXPECT_THAT(parse_model_list_answer(answer), ElementsAre("gemini", ""));
    EXPECT_THAT(parse_model_list_answer(answer["data"]), ElementsAre("gemini", ""));
    Json many{{"data", Json::array()}};
    for (int i = 0; i < 600; ++i)
        many["data"].push_back({{"id", std::to_string(i)}});
    EXPECT_EQ(parse_model_list_answer(many).size(), 500u);
    EXPECT_THAT(order_models_by_saved_list({"b", "a", "z"}, {"a", "b", "c"}), ElementsAre("b", "a", "c"));
    EXPECT_THAT(order_models_by_saved_list(nullptr, {"a", "a"}), ElementsAre("a"));
    EXPECT_THAT(list_account_models_for_phone(
                    Json::parse(R"({"method": "claude-code", "extraModels": [{"id": "x"}, 7]})")),
                ElementsAre("opus", "sonnet", "haiku", "fable", "x"));
}

TEST(Reports, TolerateMalformedValues) {
    EXPECT_THAT(parse_version_numbers("2.1.318"), ElementsAre(2, 1, 318));
    EXPECT_THAT(parse_version_numbers("1..x.-2.+7.4294967296.3-beta"), ElementsAre(1, 7));
    EXPECT_THAT(sign_in_output_lines("Open this page\r\nsee https://example.com\r\n\r\n  done \r\n"),
                ElementsAre("Open this page", "done"));

    const Json group = Json::parse(R"({"name": "Pro", "buckets": [
        {"window": "5h", "remaining_fraction": 0.1234, "reset_time": "2026-01-05T11:00:00.9+01:00"},
        {"window": "weekly", "remaining_fraction": 1.2}, {"window": "weekly", "remaining_fraction": 0.5}]})");
    const Json limits = read_quota_group_limits(Json(std::vector<Json>(10, group)));
    EXPECT_EQ(limits.size(), 8u);
    EXPECT_EQ(limits[0]["primary"],
              (Json{{"usedPercent", 87.7}, {"windowDurationMins", 300}, {"resetsAt", 1767607200}}));
    EXPECT_TRUE(limits[0]["secondary"].is_null());
}
