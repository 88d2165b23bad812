#include "runs/summary.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "runs/finish.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/failure_of.h"
#include "store/records.h"

using namespace runs;
using store::Table;

namespace {

class Summaries : public testing::Test {
  protected:
    Summaries() {
        const auto db = test.lock();
        store::save_record(*db, Table::accounts,
                           {{"id", "a"},
                            {"method", "claude-code"},
                            {"status", "connected"},
                            {"provider", "anthropic"},
                            {"capabilities", {"chat"}}});
        conversation = store::create_conversation(*db, "a", "", "");
        task = {{"id", "t"},
                {"status", "completed"},
                {"conversationId", conversation},
                {"accountId", "a"},
                {"createdAt", 1}};
        store::save_record(*db, Table::tasks, task);
    }
    void add_messages(int messages, std::string_view role = "user") {
        const auto db = test.lock();
        store::Savepoint savepoint{*db, "say"};
        for (int i = 0; i < messages; ++i)
            store::append_message(*db, conversation, role, "Hello", nullptr);
        savepoint.release();
    }
    bool update(SummaryTrigger occasion = SummaryTrigger::finished_run) {
        return update_summary(test.profile, task, occasion);
    }
    Json queued() {
        const auto db = test.lock();
        for (const store::Record& run : store::find_records(*db, Table::tasks, {.statuses = {"queued"}}))
            return *run;
        return nullptr;
    }
    // Ends the queued summary run with this status and output.
    void end_summary_run(std::string_view status, std::string_view output = "") {
        Json run = queued();
        run.update({{"status", status}, {"output", output}, {"finishedAt", base::now_seconds()}});
        if (status == "failed") run["error"] = "No more today";
        const auto db = test.lock();
        save_finished_run(*db, run, status == "completed");
    }
    Json status() {
        const auto db = test.lock();
        return context_status(*db, conversation);
    }

    TestProfile test;
    std::string conversation;
    Json task;
};

TEST_F(Summaries, AreDueAfterTwentyMessages) {
    add_messages(19);
    EXPECT_FALSE(update());
    add_messages(1, "tool");
    ASSERT_TRUE(update());
    const Json run = queued();
    EXPECT_EQ(run["model"], "haiku");
    EXPECT_EQ(run["memorySummary"], conversation);
    EXPECT_EQ(run["contextSnapshot"].size(), 19);
    EXPECT_EQ(run["summaryUpTo"], 20);
    EXPECT_FALSE(run.contains("projectContext"));
    EXPECT_TRUE(status()["busy"]);
    EXPECT_FALSE(update());

    store::patch_organization(*test.lock(), conversation, {{"title", "Greetings"}});
    end_summary_run("completed", " - They said hello ");
    EXPECT_EQ(store::load_record(*test.lock(), Table::memory, "summary-" + conversation)->at("text"),
              "Summary of “Greetings”:\n- They said hello");
    add_messages(15);
    EXPECT_FALSE(update());
    const Json now = status();
    EXPECT_EQ(now["messages"], 35);
    EXPECT_EQ(now["carried"], 20);
    EXPECT_EQ(now["summarizedThrough"], 20);
    EXPECT_EQ(now["untilAutomatic"], 5);
    EXPECT_EQ(now["summaryTokens"], 4);
    EXPECT_EQ(load_summary(*test.lock(), conversation), "- They said hello");

    EXPECT_TRUE(summarize(test.profile, conversation));
    EXPECT_NE(queued()["prompt"].get<std::string>().find("- They said hello"), std::string::npos);
}

TEST_F(Summaries, ReplaceAnUnreadableSummary) {
    add_messages(21);
    ASSERT_TRUE(update());
    end_summary_run("completed", "They said hello");
    test.lock()->run("UPDATE memory SET payload='x' WHERE id=?1", "summary-" + conversation);
    ASSERT_TRUE(update());
    end_summary_run("completed", "They want a garden");
    EXPECT_EQ(load_summary(*test.lock(), conversation), "They want a garden");
    EXPECT_FALSE(update());
}

TEST_F(Summaries, AreRetriedAfterADelay) {
    base::TestClock clock{1'700'000'000};
    add_messages(20);
    ASSERT_TRUE(update());
    end_summary_run("failed");
    EXPECT_EQ(status()["problem"], "No more today");
    clock.advance(899);
    EXPECT_FALSE(update());
    EXPECT_TRUE(update(SummaryTrigger::user_request));
    end_summary_run("cancelled");
    EXPECT_EQ(status()["problem"], nullptr);
    clock.advance(900);
    EXPECT_TRUE(update());
    end_summary_run("failed");
    clock.advance(900);
    EXPECT_TRUE(update());
    end_summary_run("completed", "They want a garden");
    EXPECT_EQ(status()["problem"], nullptr);
}

TEST_F(Summaries, FollowOnlyOrdinaryRunsAndCanBeDisabled) {
    add_messages(20);
    for (const Json& other : {Json{{"quiet", true}}, Json{{"reviewOf", "x"}}, Json{{"memorySummary", "x"}}}) {
        Json run = task;
        run.update(other);
        EXPECT_FALSE(update_summary(test.profile, run, SummaryTrigger::finished_run)) << other;
    }
    store::save_record(*test.lock(), Table::settings, {{"id", "conversation-summaries"}, {"enabled", false}});
    EXPECT_FALSE(update(SummaryTrigger::user_request));
    EXPECT_EQ(failure_of([&] { summarize(test.profile, "other"); }), "There is nothing to summarise yet");
}

}  // namespace
