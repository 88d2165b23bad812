#include "runs/context_snapshot.h"

#include <gtest/gtest.h>

#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/records.h"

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
    conversation["messages"][0]["parentId"] = "d";  // a cycle
    EXPECT_EQ(contents(runs::context_snapshot(conversation, std::nullopt)), "acd");
    conversation.erase("header");
    EXPECT_EQ(contents(runs::context_snapshot(conversation, std::nullopt)), "abcd");
}

TEST(ContextSnapshot, ContainsTheLastTwentyMessagesShortened) {
    Json messages = Json::array();
    for (int i = 0; i < 30; ++i)
        messages.push_back(
            {{"role", "user"}, {"text", std::string(static_cast<std::size_t>(7980 + i), 'x')}});
    const Json snapshot = runs::context_snapshot({{"messages", messages}}, std::nullopt);
    ASSERT_EQ(snapshot.size(), 20u);
    EXPECT_EQ(snapshot[0]["content"].get<std::string>().size(), 7990u);
    EXPECT_EQ(snapshot[19]["content"].get<std::string>().size(), 8000u);
}

// The user sees the partial answer and may refer to it.
TEST(ConversationContext, IncludesUnfinishedAnswers) {
    TestProfile test;
    const auto db = test.lock();
    store::save_record(*db, store::Table::accounts, {{"id", "a"}, {"provider", "p"}});
    const std::string chat = store::create_conversation(*db, "a", "", "");
    const auto add_run = [&](const char* id, Json more) {
        more.update({{"id", id}, {"conversationId", chat}});
        more.emplace("chatPrompt", "Paint the house");
        store::save_record(*db, store::Table::tasks, more);
    };
    const auto context_texts = [&] {
        return contents(
            runs::conversation_context(*db, store::load_recent_messages(*db, chat), std::nullopt));
    };
    const Json part = {{"status", "cancelled"}, {"continued", true}, {"partialOutput", "The door"}};
    const std::string broke_off = "(This answer ended before it was done.)\n\n";

    store::append_message(*db, chat, "user", "Paint the house", {{"taskId", "first"}});
    add_run("first", {{"status", "cancelled"}, {"partialOutput", "The roof"}});
    EXPECT_EQ(context_texts(), "Paint the house" + broke_off + "The roof");
    add_run("first", {{"status", "cancelled"}, {"partialOutput", "The roof"}, {"hidden", true}});
    EXPECT_EQ(context_texts(), "Paint the house") << "the user has hidden this run";

    add_run("first", {{"status", "completed"}});
    store::append_message(*db, chat, "assistant", "The walls.", {{"taskId", "first"}});
    add_run("second", part);
    add_run("next message", {{"status", "queued"}});
    EXPECT_EQ(context_texts(), "Paint the houseThe walls." + broke_off + "The door");

    add_run("second, once more", {{"status", "completed"}, {"continued", true}});
    store::append_message(*db, chat, "assistant", "The fence.", {{"taskId", "second, once more"}});
    EXPECT_EQ(context_texts(), "Paint the houseThe walls.The fence.");

    add_run("third", part);
    add_run("last message", {{"status", "completed"}});
    store::append_message(*db, chat, "assistant", "Stopped.", {{"taskId", "third"}, {"tavrelNote", true}});
    store::append_message(*db, chat, "user", "Which colour?", {{"taskId", "last message"}});
    store::append_message(*db, chat, "assistant", "White.", {{"taskId", "last message"}});
    const std::string all =
        "Paint the houseThe walls.The fence." + broke_off + "The doorStopped.Which colour?White.";
    EXPECT_EQ(context_texts(), all);

    add_run("part of what was taken back", {{"status", "cancelled"},
                                            {"continued", true},
                                            {"partialOutput", "Tulips"},
                                            {"chatPrompt", "Plant tulips"}});
    EXPECT_EQ(context_texts(), all);
    add_run("part behind another message", part);
    EXPECT_EQ(context_texts(), all + broke_off + "The door");
}

}  // namespace
