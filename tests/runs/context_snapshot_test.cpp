#include "runs/context_snapshot.h"

#include <gtest/gtest.h>

namespace {

Json message(const char* node, const Json& parent, const char* role = "user") {
    return {{"sourceId", node}, {"parentId", parent}, {"role", role}, {"text", node}};
}

std::string contents(const Json& snapshot) {
    std::string all;
    for (const Json& message : snapshot)
        all += message["content"].get<std::string>();
    return all;
}

TEST(ContextSnapshot, FollowsTheChosenBranch) {
    Json conversation{{"header", {{"currentNode", "d"}}},
                      {"messages",
                       {message("a", nullptr), message("b", "a"), message("c", "a", "assistant"),
                        message("x", "c", "tool"), message("d", "x")}}};
    EXPECT_EQ(contents(runs::context_snapshot(conversation, std::nullopt)), "acd");
    EXPECT_EQ(contents(runs::context_snapshot(conversation, "b")), "ab");
    EXPECT_EQ(contents(runs::context_snapshot(conversation, "none")), "");
    conversation["messages"][0]["parentId"] = "d";  // a loop
    EXPECT_EQ(contents(runs::context_snapshot(conversation, std::nullopt)), "acd");
    conversation.erase("header");
    EXPECT_EQ(contents(runs::context_snapshot(conversation, std::nullopt)), "abcd");
}

TEST(ContextSnapshot, HoldsTheLastTwentyCutShort) {
    Json messages = Json::array();
    for (int i = 0; i < 30; ++i)
        messages.push_back(
            {{"role", "user"}, {"text", std::string(static_cast<std::size_t>(7980 + i), 'x')}});
    const Json snapshot = runs::context_snapshot({{"messages", messages}}, std::nullopt);
    ASSERT_EQ(snapshot.size(), 20u);
    EXPECT_EQ(snapshot[0]["content"].get<std::string>().size(), 7990u);
    EXPECT_EQ(snapshot[19]["content"].get<std::string>().size(), 8000u);
}

}  // namespace
