#include "accounts/token_usage.h"

#include <gtest/gtest.h>

namespace {

Json message(const char* id, const Json& usage) {
    return {{"type", "assistant"}, {"message", {{"id", id}, {"usage", usage}}}};
}

TEST(RunUsage, CountsEachMessageOnceUntilTheTotalIsReported) {
    accounts::RunUsage usage{"claude-code"};
    EXPECT_TRUE(usage.record().is_null());
    usage.add({{"type", "system"}, {"subtype", "init"}, {"model", "opus"}});
    for (const int so_far : {4, 7, 10})
        EXPECT_TRUE(usage.add(message("a", {{"input_tokens", so_far}, {"cache_read_input_tokens", 5}})));
    usage.add(message("b", {{"input_tokens", 20}, {"output_tokens", 3}}));
    Json record = usage.record();
    EXPECT_EQ(record["coverage"], "partial");
    EXPECT_EQ(record["inputTokens"], 30);
    EXPECT_EQ(record["cacheReadTokens"], 5);
    EXPECT_TRUE(record["cacheWriteTokens"].is_null() && record["outputTokens"].is_null());

    const Json total{{"input_tokens", 5},
                     {"output_tokens", 7},
                     {"cache_read_input_tokens", 100},
                     {"cache_creation_input_tokens", 20}};
    usage.add({{"type", "result"}, {"usage", total}});
    EXPECT_EQ(usage.record()["totalTokens"], 132);
    usage.add({{"type", "result"}, {"usage", total}, {"result_index", 1}});  // a second answer of the run
    record = usage.record();
    EXPECT_EQ(record["totalTokens"], 264);
    EXPECT_EQ(record["coverage"], "complete");
    EXPECT_EQ(record["actualModel"], "opus");
}

TEST(RunUsage, ExcludesEarlierRunsOfAResumedSession) {
    const Json since_the_beginning{{"inputTokens", 36}, {"outputTokens", 27}};
    const auto usage_by_model = [&](const Json& by_model) {
        accounts::RunUsage usage{"claude-code", true};
        usage.add({{"type", "result"}, {"usage", {{"input_tokens", 12}}}, {"modelUsage", by_model}});
        return usage.record()["models"];
    };
    EXPECT_EQ(usage_by_model({{"opus", since_the_beginning}})["opus"]["inputTokens"], 12);
    const Json two = usage_by_model({{"opus", since_the_beginning}, {"haiku", since_the_beginning}});
    EXPECT_TRUE(two["haiku"]["inputTokens"].is_null());
}

TEST(TokenCounts, AcceptOnlyWholeNumbers) {
    const Json counts =
        accounts::token_counts("codex", {{"input_tokens", 100}, {"output_tokens", 12.0}, {"x", 1}});
    EXPECT_EQ(counts["inputTokens"], 100);
    EXPECT_TRUE(counts["outputTokens"].is_null() && counts["totalTokens"].is_null());
    const Json huge = accounts::token_counts("codex", {{"input_tokens", UINT64_MAX}, {"output_tokens", 1}});
    EXPECT_TRUE(huge["totalTokens"].is_null());
}

}  // namespace
