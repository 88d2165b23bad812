#include "statistics/work.h"

#include <cstdlib>

#include "../store/test_workspace.h"
#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/records.h"

namespace {

using store::Table;

constexpr std::int64_t hour = 3600;
constexpr std::int64_t day = 24 * hour;
constexpr std::int64_t noon = 1767870000;  // 8 January 2026, 12:00 in Prague: a Thursday

class Statistics : public testing::Test {
  protected:
    Statistics() {
        ::setenv("TZ", "Europe/Prague", 1);
        const auto db = workspace.lock();
        for (const char* id : {"ada", "ada-too"})
            save_record(*db, Table::agents, {{"id", id}, {"name", "Ada"}});
        save_record(*db, Table::accounts,
                    {{"id", "claude"}, {"alias", "My Claude"}, {"provider", "anthropic"}});
        save_record(*db, Table::projects, {{"id", "bridge"}, {"name", "Bridge"}});
        chat = create_conversation(*db, "claude", "bridge", "ada");
    }
    ~Statistics() override { ::unsetenv("TZ"); }

    // Adds a run that ended at this time.
    void add(std::int64_t finished, const Json& more = Json::object()) {
        Json task{{"id", "run-" + std::to_string(++runs)},
                  {"status", "completed"},
                  {"createdAt", finished - 60},
                  {"finishedAt", finished},
                  {"conversationId", chat},
                  {"agentId", "ada"},
                  {"accountId", "claude"},
                  {"model", "opus"},
                  {"chatPrompt", "\n  Build a bridge \nof wood"},
                  {"usage", usage("claude-code", 1000)}};
        task.update(more);
        save_record(*workspace.lock(), Table::tasks, task);
    }
    static Json usage(const std::string& method, int tokens) {
        return {{"schemaVersion", 1}, {"totalTokens", tokens}, {"source", method + " official CLI"}};
    }
    Json summary(std::uint64_t days) { return statistics::summarize_work(*workspace.workspace, days); }

    TestWorkspace workspace;
    std::string chat;
    int runs = 0;
    base::TestClock clock{noon};
};

TEST_F(Statistics, CountRunsByLocalDay) {
    add(noon - 12 * hour + 1);                          // today, just after midnight in Prague
    add(noon - 12 * hour - 1, {{"status", "failed"}});  // yesterday
    add(noon - 2 * day, {{"agentId", "ada-too"}});      // in the days before
    add(noon - 4 * day);                                // too old
    add(noon, {{"status", "running"}});
    add(noon, {{"memorySummary", "chat"}});
    add(noon, {{"reviewOf", "run-1"}});

    const Json result = summary(2);
    ASSERT_EQ(result["days"].size(), 2);
    EXPECT_EQ(result["days"][0],
              Json::parse(R"({"day":"2026-01-07","done":0,"failed":1,"tokens":1000,"saved":0})"));
    EXPECT_EQ(result["days"][1]["day"], "2026-01-08");
    EXPECT_EQ(result["days"][1]["done"], 1);
    EXPECT_EQ(result["hours"][0], 1);
    EXPECT_EQ(result["hours"][23], 1);
    EXPECT_EQ(result["weekdays"], Json::parse("[0,0,1,1,0,0,0]"));
    EXPECT_EQ(result["totals"],
              Json::parse(R"({"runs":2,"failed":1,"tokens":2000,"activeDays":2,"avgSeconds":60})"));
    EXPECT_EQ(result["previous"], Json::parse(R"({"runs":1,"failed":0,"tokens":1000})"));
    const Json both = Json::parse(R"({"runs":2,"failed":1,"tokens":2000})");
    for (const auto& [list, name] : {std::pair{"agents", "Ada"},
                                     {"projects", "Bridge"},
                                     {"models", "opus"},
                                     {"accounts", "My Claude"}}) {
        Json expected = both;
        expected["name"] = name;
        EXPECT_EQ(result[list], Json::array({expected})) << list;
    }
}

TEST_F(Statistics, ListTheModelThatAnsweredEvenIfNoneWasChosen) {
    Json reported_by_program = usage("claude-code", 1000);
    reported_by_program["actualModel"] = "sonnet";
    add(noon, {{"model", ""}, {"usage", reported_by_program}});
    EXPECT_EQ(summary(1)["models"], Json::array());
    EXPECT_EQ(summary(1)["actualModels"][0]["name"], "sonnet");
}

TEST_F(Statistics, MergeAgentsWithTheSameNameAndOmitDeletedOnes) {
    add(noon, {{"agentId", "ada-too"}});
    add(noon, {{"agentId", "gone"}});
    add(noon);
    const Json result = summary(0);
    EXPECT_EQ(result["days"].size(), 1);
    EXPECT_EQ(result["agents"].size(), 1);
    EXPECT_EQ(result["agents"][0]["runs"], 2);
    EXPECT_EQ(result["totals"]["runs"], 3);
    EXPECT_EQ(summary(1000)["days"].size(), 365);
}

TEST_F(Statistics, ListTheLongestRunsThatTookLessThanADay) {
    for (const std::int64_t seconds : {day - 1, day, -5L, 10L, 20L, 30L, 40L, 50L})
        add(noon, {{"createdAt", noon - seconds}});
    const Json longest = summary(7)["longest"];
    ASSERT_EQ(longest.size(), 5);
    EXPECT_EQ(longest[0], Json::parse(R"({"seconds":86399,"title":"Build a bridge of wood","agent":"Ada"})"));
    EXPECT_EQ(longest[4]["seconds"], 20);
}

TEST_F(Statistics, EstimateTokensSavedByOfficialPrograms) {
    add(noon - hour);  // the first of its chat
    add(noon);
    add(noon, {{"model", "gpt-6.1-sol"}, {"usage", usage("codex", 1000)}, {"conversationId", ""}});
    add(noon, {{"usage", usage("acp", 5)}});
    add(noon, {{"usage", {{"promptTokens", 5}, {"completionTokens", 1}}}});
    add(noon, {{"status", "failed"}});
    const Json savings = summary(7)["savings"];
    EXPECT_EQ(savings, Json::parse(R"({"tokens":2272,"runs":3,"used":3000,"uncounted":2,"models":[
        {"name":"Claude Opus","runs":2,"used":2000,"saved":1875},
        {"name":"Codex gpt-6.1-sol","runs":1,"used":1000,"saved":397}]})"));
}

}  // namespace
