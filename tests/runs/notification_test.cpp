#include "runs/notification.h"

#include <atomic>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "runs/failure_cause.h"
#include "runs/test_profile.h"
#include "runs/title.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "wait_until.h"

using namespace runs;
using store::Table;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(FailureTexts, DependOnTheKindOfFailure) {
    const auto text = [](const char* failure) { return failure_text("en", classify_failure(failure).kind); };
    const std::string limit = text("rate limit");
    const std::string sign_in = text("unauthorized");
    const std::string other = text("");
    EXPECT_EQ(text("Error 429: Too Many Requests"), limit);
    EXPECT_EQ(text("used 4290 tokens"), other);
    EXPECT_EQ(text("Unauthorized 503"), sign_in);
    EXPECT_EQ(text("prompt is too long (429)"), text("maximum context"));
    EXPECT_EQ(text("(529) busy"), text("Overloaded"));
    EXPECT_EQ(text("ETIMEDOUT"), text("fetch failed"));
    EXPECT_EQ(std::set({limit, sign_in, other, text("network"), text("500"), text("context length")}).size(),
              6);
    EXPECT_EQ(classify_failure(Failure{"Not saved", "database"}).kind, "other")
        << "a failure kind of another subsystem";
    EXPECT_EQ(localized_failure("en", "The agent is gone"), "The agent is gone");
    EXPECT_EQ(localized_failure("de", "The agent is gone"), failure_text("de", "other"));
}

TEST(FailureTexts, RecognizeAMissingSignIn) {
    for (const char* const said :
         {"CLI said: Error: Not logged in. Run `codex login` or set CODEX_API_KEY.",
          "Not logged in · Please run /login",
          "Please set an Auth method in your /home/eva/.gemini/settings.json or specify one of"})
        EXPECT_TRUE(classify_failure(said).is_signed_out) << said;
    EXPECT_FALSE(classify_failure("gh: you are not logged in to any hosts").is_signed_out);
}

TEST(Titles, AreTheFirstLineWithText) {
    const std::string sixty(60, 'a');
    const std::pair<std::string, std::string> cases[] = {
        {"\n  \n## Use *bold* and `code`\nmore", "Use bold and code"},
        {"a\t  b", "a b"},
        {"_Post_ IMG_4201.jpg", "Post IMG_4201.jpg"},
        {"#**", ""},
        {sixty, sixty},
        {sixty + "b", sixty + "…"},
        {"Write a letter to the owner of the house in the street, next to the old mill",
         "Write a letter to the owner of the house in the street…"},
    };
    for (const auto& [text, title] : cases)
        EXPECT_EQ(short_title(text), title) << text;
}

TEST(Titles, OfRunsAreTheRequestOrTheTitleOfTheChat) {
    TestProfile test;
    const auto db = test.lock();
    store::save_record(*db, Table::accounts, {{"id", "a"}, {"method", "claude-code"}});
    const std::string chat = store::create_conversation(*db, "a", "", "");
    const std::string unnamed = store::create_conversation(*db, "a", "", "");
    Json organization = *store::load_organization(*db, chat);
    organization["title"] = "A price list for tea";
    store::save_organization(*db, chat, organization);
    const std::string continue_prompt = "Continue where you left off.";
    const std::pair<Json, std::string> cases[] = {
        {{{"prompt", "\n## Write a *letter*\nto Ann"}}, "Write a letter to Ann"},
        {{{"prompt", "[Continuation 1] Go on"}, {"chatPrompt", "Write"}}, "Write"},
        {{{"prompt", "Ann writes:\n\nLook here"}, {"askedBy", {{"agentName", "Ann"}}}}, "Look here"},
        {{{"prompt", continue_prompt}, {"conversationId", chat}}, "A price list for tea"},
        {{{"prompt", continue_prompt}, {"conversationId", "team"}, {"originConversation", chat}},
         "A price list for tea"},
        {{{"prompt", continue_prompt}, {"conversationId", unnamed}}, continue_prompt},
        {{{"prompt", continue_prompt}}, continue_prompt},
    };
    for (const auto& [task, name] : cases)
        EXPECT_EQ(name_of_run(*db, task), name) << task;
}

TEST(Notifications, ShowAnswersAsPlainText) {
    TestProfile test;
    announce_end(test.profile,
                 {{"status", "completed"},
                  {"output", "See [the **plan**](https://a.b/c) and `x`.\n\n[[tavrel:tools]]"}});
    EXPECT_THAT(test.desktop.notifications(), ElementsAre("Tavrel finished the task: See the plan and x."));
    announce_end(test.profile,
                 {{"status", "completed"},
                  {"output", "```tavrel-news\n{\"summary\": \"A wet day.\", \"sections\": []}\n```"}});
    EXPECT_EQ(test.desktop.notifications().back(), "Tavrel finished the task: A wet day.");
    announce_end(test.profile, {{"status", "completed"}, {"quiet", true}});
    announce_end(test.profile, {{"status", "cancelled"}});
    {
        const auto db = test.lock();
        store::save_record(*db, Table::settings, {{"id", "run-notifications"}, {"enabled", false}});
    }
    announce_end(test.profile, {{"status", "completed"}});
    EXPECT_EQ(test.desktop.notifications().size(), 2);
}

TEST(Notifications, HideDetailsWhileTheAppIsLocked) {
    TestProfile test;
    set_lock_check([] { return true; });
    const Json task{
        {"status", "completed"}, {"output", "The test was negative"}, {"prompt", "My blood test"}};
    announce_end(test.profile, task);
    announce_approval_request(test.profile, task);
    notify(test.profile, "Plan “Blood pressure” is finished", "120", {});
    set_lock_check([] { return false; });
    EXPECT_THAT(test.desktop.notifications(),
                ElementsAre("Tavrel finished the task: ", "Tavrel has something for you: ",
                            "Tavrel has something for you: "));
}

TEST(Notifications, AreOmittedWhileTheAppIsInUse) {
    TestProfile test;
    struct : NoDesktop {
        bool is_app_focused() override { return true; }
    } desktop;
    store::Profile profile{test.folder.path, *test.workspace, desktop, test.active, {}};
    announce_end(profile, {{"status", "completed"}, {"output", "Done"}});
    EXPECT_THAT(desktop.notifications(), IsEmpty());
}

TEST(ApprovalReminders, AreShownOnceWhileAKnownApprovalIsOpen) {
    TestProfile test;
    std::atomic<int> checks = 0;
    {
        // The open questions at each look. The user answers the first while a third is asked.
        const std::vector<std::string> asked[] = {{}, {"a"}, {"a", "b"}, {"b", "c"}, {"c"}, {}, {"d"}};
        const ApprovalReminder reminder{test.profile,
                                        {{"id", "t"}},
                                        [&](std::string_view) {
                                            const std::size_t check = checks++;
                                            return check < std::size(asked) ? asked[check]
                                                                            : std::vector<std::string>{};
                                        },
                                        std::chrono::milliseconds{1}};
        wait_until([&] { return checks > 7; }, "the last question");
    }
    EXPECT_THAT(
        test.desktop.notifications(),
        AllOf(testing::SizeIs(3), testing::Each(testing::StartsWith("Agent is waiting for your approval"))));
}
