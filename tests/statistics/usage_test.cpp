#include "statistics/usage.h"

#include "../store/test_workspace.h"
#include "base/failure.h"
#include "store/records.h"

namespace {

class Usage : public testing::Test {
  protected:
    void add(Json task) {
        task["id"] = "run-" + std::to_string(++runs);
        if (!task.contains("status")) task["status"] = "completed";
        save_record(*workspace.lock(), store::Table::tasks, task);
    }
    Json report(std::uint64_t since) { return statistics::report_usage(*workspace.workspace, since); }

    TestWorkspace workspace;
    int runs = 0;
};

TEST_F(Usage, IsCountedForEachAccountThatWorkedOnARun) {
    const Json answered{
        {"schemaVersion", 1}, {"coverage", "partial"}, {"totalTokens", 5}, {"actualModel", "opus-5"}};
    const Json subscription{{"identityGroup", "ann"}, {"plan", "max"}, {"observedAt", 70}};
    add({{"accountId", "b"},
         {"createdAt", 100},
         {"model", "opus"},
         {"usage", answered},
         {"subscriptionSnapshot", subscription},
         {"attempts", {{{"accountId", "a"}, {"usage", {{"input_tokens", 9}, {"output_tokens", 1}}}}}}});
    add({{"accountId", "b"},
         {"createdAt", 101},
         {"usage", answered},
         {"subscriptionSnapshot", subscription}});
    add({{"accountId", "b"}, {"createdAt", 99}});
    add({{"accountId", "b"}, {"createdAt", 200}, {"status", "waiting-approval"}, {"askDepth", 1}});

    const Json usage = report(100);
    ASSERT_EQ(usage["rows"].size(), 2);
    const Json& first = usage["rows"][0];
    EXPECT_EQ(first["accountId"], "a");
    EXPECT_EQ(first["model"], "CLI default (model not reported)");
    EXPECT_EQ(first["unknownRuns"], 1);
    EXPECT_TRUE(first["totalTokens"].is_null() && first["plan"].is_null());
    const Json& second = usage["rows"][1];
    EXPECT_EQ(second["model"], "opus-5");
    EXPECT_EQ(second["plan"], "max");
    EXPECT_EQ(second["planObservedAt"], 70);
    EXPECT_EQ(second["runs"], 2);
    EXPECT_EQ(second["partialRuns"], 2);
    EXPECT_EQ(second["totalTokens"], 10);
    EXPECT_TRUE(second["cacheWriteTokens"].is_null());
    EXPECT_EQ(usage["automatic"], Json::array());
    EXPECT_EQ(report(0)["rows"].size(), 3);
}

TEST_F(Usage, OfAutomaticWorkIsAlsoCountedSeparately) {
    constexpr std::uint64_t very_much = ~std::uint64_t{0} - 10;
    const auto took = [](std::uint64_t tokens) {
        return Json{{"schemaVersion", 1}, {"totalTokens", tokens}};
    };
    add({{"reviewOf", "run"}, {"memorySummary", "chat"}, {"usage", took(7)}});
    add({{"reviewOf", "run"}, {"usage", took(very_much)}});
    add({{"reviewOf", "run"}, {"usage", took(very_much)}});
    add({{"askDepth", 1}, {"usage", nullptr}});
    add({{"askDepth", 0}, {"usage", {{"schemaVersion", 1}, {"models", {{"a", {}}, {"b", {}}}}}}});
    const Json usage = report(0);
    EXPECT_EQ(usage["automatic"], Json::parse(R"([{"kind":"colleagues","runs":1,"totalTokens":0},
        {"kind":"reviews","runs":2,"totalTokens":18446744073709551615},
        {"kind":"summaries","runs":1,"totalTokens":7}])"));
    EXPECT_EQ(usage["rows"][1]["model"], "Multiple reported models (see run detail)");
}

TEST_F(Usage, FailsIfARunIsUnreadable) {
    add({});
    workspace.lock()->run("INSERT INTO tasks VALUES('damaged',?1)", store::Blob{"not sealed"});
    EXPECT_THROW(report(0), Failure);
}

}  // namespace
