#include "promotion/publishing/answer_posts.h"

#include "promotion/media_files.h"
#include "promotion/publishing/duplicate_posts.h"
#include "promotion/publishing/posts.h"
#include "publishing/shop.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace publishing {
namespace {

class AnswerPosts : public Shop {
  protected:
    AnswerPosts() {
        save(Table::projects, {{"id", "shop"}, {"name", "Shop"}});
        save(Table::settings, channel("auto", {{"mode", "auto"}}));
        save(Table::settings, channel("mail", {{"mode", "auto"}, {"platform", "gmail"}}));
        save(Table::settings, channel("bank", {{"projectId", "bank"}}));
        save(Table::settings, channel("off", {{"enabled", false}}));
        save(Table::settings, channel("others"));
        save(Table::settings, {{"id", "local-time"}, {"utcOffsetMinutes", 345}});
        save(Table::agents, {{"id", "mia"},
                             {"publishChannels",
                              {"publish-channel:x", "publish-channel:auto", "publish-channel:mail",
                               "publish-channel:bank", "publish-channel:off"}}});
    }
    Json task(const std::vector<Json>& posts, const Json& more = Json::object()) {
        Json record = {{"id", "t"},
                       {"agentId", "mia"},
                       {"projectId", "shop"},
                       {"status", "completed"},
                       {"createdAt", base::now_seconds()},
                       {"workingFolderCanonical", files.path.string()},
                       {"output", "Here they are.\n```tavrel-posts\n" + Json(posts).dump() + "\n```\nBye"}};
        record.update(more);
        save(Table::tasks, record);
        return record;
    }
    void finish_run(Json task) {
        runs::Queue queue{test.profile, [](const Json&, const store::ActiveWork::Entry&) {}};
        runs::FinishedRun run{test.profile, queue, task};
        queue_answer_posts(run);
    }
    std::vector<Json> posts() {
        std::vector<Json> found;
        for (const store::Record& post : find_records(*test.lock(), Table::attachments, {.kind = "post"}))
            found.push_back(*post);
        return found;
    }
    std::vector<std::string> texts() {
        std::vector<std::string> all;
        for (const Json& post : posts())
            all.push_back(post["text"]);
        return all;
    }
    // Returns a line for each post, such as "Buns: draft, like Cakes".
    std::vector<std::string> summaries() {
        const auto name = [](const Json& post) {
            return std::string{base::text(post, "text").substr(0, 18)};
        };
        std::vector<std::string> all;
        for (const Json& post : posts()) {
            const Json similar = similar_post(*test.lock(), post);
            all.push_back(name(post) + ": " + std::string{base::text(post, "status")} +
                          (similar.is_null() ? "" : ", like " + name(similar)));
        }
        return all;
    }
};

Json item(const char* channel, const char* text, const Json& more = Json::object()) {
    Json item = {{"channel", channel}, {"text", text}};
    item.update(more);
    return item;
}

TEST_F(AnswerPosts, FindTheirChannelByItsName) {
    save(Table::settings, channel("x", {{"name", "Rosie's  shop "}}));
    finish_run(task({item("Rosie's shop", "one"), item("Rosie's  shop ", "two"), item("Rosie's", "none")}));
    EXPECT_THAT(texts(), ElementsAre("one", "two"));
}

TEST_F(AnswerPosts, ForADisabledChannelAreReportedInTheChat) {
    save(Table::accounts, {{"id", "account"}, {"provider", "anthropic"}});
    const std::string chat = create_conversation(*test.lock(), "account", "", "mia");
    finish_run(task({item("off", "Monday"), item("off", "Tuesday"), item("x", "today")},
                    {{"conversationId", chat}}));
    EXPECT_THAT(texts(), ElementsAre("today"));
    const Json messages = load_messages(*test.lock(), chat)["messages"];
    ASSERT_EQ(messages.size(), 1);
    EXPECT_THAT(messages[0]["text"].get<std::string>(),
                testing::HasSubstr("The posts for off were not kept"));
}

TEST_F(AnswerPosts, AreLimitedToTwenty) {
    save(Table::accounts, {{"id", "account"}, {"provider", "anthropic"}});
    const std::string chat = create_conversation(*test.lock(), "account", "", "mia");
    std::vector<Json> items;
    for (int i = 1; i <= 21; ++i)
        items.push_back(item("x", ("Bun " + std::to_string(i)).c_str()));
    finish_run(task(items, {{"conversationId", chat}}));
    EXPECT_THAT(texts(), SizeIs(20));
    EXPECT_EQ(load_messages(*test.lock(), chat)["messages"][0]["text"],
              "An answer brings 20 posts at most. Ask for the others.");
}

TEST_F(AnswerPosts, NeedApprovalUnlessTheirChannelIsAutomatic) {
    const std::string photo = file("a.png");
    finish_run(task({item("x", " waits ", {{"at", "2027-01-05 10:00"}, {"media", {photo}}}),
                     item("publish-channel:auto", "free", {{"media", {photo}}, {"placement", "story"}}),
                     item("auto", "some day", {{"at", "next Tuesday"}}),
                     item("auto", "no picture", {{"media", {photo, photo + ".gone"}}}),
                     item("auto", "no photo", {{"media", {file("notes.txt")}}}),
                     item("auto", "last year", {{"at", "2026-01-05 10:00"}}), item("others", "not Mia's"),
                     item("off", "switched off"), item("bank", "another project's"), item("x", " "),
                     item("mail", "to nobody"),
                     item("mail", "letter", {{"to", "a@example.com"}, {"subject", "Hi"}}), "no post"}));
    ASSERT_THAT(texts(),
                ElementsAre("waits", "free", "some day", "no picture", "no photo", "last year", "letter"));
    const std::vector<Json> all = posts();
    EXPECT_EQ(all[0]["status"], "draft");
    EXPECT_EQ(all[0]["at"], 1'799'122'500);  // 04:15 UTC
    EXPECT_EQ(all[0]["media"], Json::array({photo}));
    EXPECT_EQ(all[1]["status"], "approved");
    EXPECT_EQ(all[1]["mediaDigest"], base::sha256_hex(photo + "bread"));
    EXPECT_EQ(all[1]["placement"], "feed");
    EXPECT_EQ(all[2]["status"], "draft");  // or it would go out at once
    for (std::size_t i = 3; i < all.size(); ++i)
        EXPECT_EQ(all[i]["status"], "draft") << all[i]["text"];

    // The user is told what is unclear, and which posts no channel takes.
    EXPECT_EQ(all[2]["error"], "This post was planned for next Tuesday; check its time");
    EXPECT_EQ(all[3]["error"], "A picture or video for this post was not found");
    EXPECT_EQ(all[5]["error"], "This post was planned for 2026-01-05 10:00; check its time");
    EXPECT_TRUE(update_post(test.profile, {{"id", all[5]["id"]}, {"at", 4'102'444'800}})["error"].is_null());
    std::vector<std::string> lost;
    const Json ended = load(Table::tasks, "t");
    for (const Json& post : ended["postsLost"])
        lost.push_back(post["text"]);
    EXPECT_THAT(lost, ElementsAre("not Mia's", "switched off", "another project's", "to nobody"));
}

TEST_F(AnswerPosts, NeedApprovalIfTheNetworkWouldOmitMedia) {
    save(Table::settings, channel("auto", {{"mode", "auto"},
                                           {"platform", "facebook"},
                                           {"credentials", {{"pageId", "1"}, {"pageToken", "t"}}}}));
    const std::string photo = file("a.png");
    const std::string video = file("a.mp4");
    finish_run(
        task({item("auto", "photos", {{"media", {photo, photo}}}), item("auto", "film", {{"media", {video}}}),
              item("auto", "both", {{"media", {photo, video}}})}));
    std::vector<std::string> statuses;
    for (const Json& post : posts())
        statuses.push_back(post["status"]);
    EXPECT_THAT(statuses, ElementsAre("approved", "approved", "draft"));
}

TEST_F(AnswerPosts, KeepApprovedPostsWhenAnAnswerRepeatsOrCorrectsThem) {
    const auto at = [](const char* day) { return Json{{"at", "2099-01-0" + std::string{day} + " 10:00"}}; };
    const auto answer = [&](const char* id, const std::vector<Json>& items) {
        finish_run(task(items, {{"id", id}, {"conversationId", "chat"}}));
    };
    const auto decide = [&](std::size_t post, const char* status) {
        update_post(test.profile, {{"id", posts()[post]["id"]}, {"status", status}});
    };
    const char* const market = "The Christmas market is open until eight #prague";
    answer("1", {item("auto", "Buns for 45 crowns, on Monday only", at("5")), item("auto", market, at("6"))});
    answer("2", {item("auto", "Buns for 54 crowns, on Monday only", at("5")), item("auto", market, at("6")),
                 item("auto", "Our opening hours at Easter #prague", at("9"))});
    answer("and more", {item("auto", "Cakes can be ordered", at("6")), item("auto", market, at("8"))});
    EXPECT_THAT(summaries(), ElementsAre("Buns for 45 crowns: approved", "The Christmas mark: approved",
                                         "Buns for 54 crowns: draft, like Buns for 45 crowns",
                                         "Our opening hours : approved",
                                         "Cakes can be order: draft, like The Christmas mark",
                                         "The Christmas mark: draft, like The Christmas mark"));

    // A post that the user has edited and moved is still recognized when the agent gives its first version.
    update_post(test.profile, {{"id", posts()[3]["id"]}, {"text", "Open!"}, {"at", 4'102'444'800}});
    answer("again", {item("auto", "Our opening hours at Easter #prague", at("9"))});
    EXPECT_THAT(posts(), SizeIs(6));

    // Of two similar posts that aren't approved, the earlier one is marked until the user has rejected all
    // posts that it resembles.
    answer("3", {item("auto", "Buns for 55 crowns, on Monday only", at("5"))});
    decide(0, "rejected");
    EXPECT_EQ(summaries()[2], "Buns for 54 crowns: draft, like Buns for 55 crowns");
    EXPECT_EQ(summaries()[6], "Buns for 55 crowns: draft");
    decide(6, "rejected");
    EXPECT_EQ(summaries()[2], "Buns for 54 crowns: draft");
    decide(0, "draft");
    EXPECT_EQ(summaries()[2], "Buns for 54 crowns: draft, like Buns for 45 crowns");
}

TEST_F(AnswerPosts, OfScheduledRunsAreNotTreatedAsCorrections) {
    const auto run = [&](const char* id, const char* text, const char* channel = "auto") {
        finish_run(task({item(channel, text)},
                        {{"id", id}, {"conversationId", "chat"}, {"scheduleId", "schedule:1"}}));
    };
    run("1", "Lunch today: soup and schnitzel for 150 crowns");
    run("2", "Lunch today: soup and dumplings for 150 crowns");
    run("cut off and begun again", "Lunch today: soup and dumplings for 150 crowns");
    ASSERT_THAT(posts(), SizeIs(2));
    EXPECT_EQ(posts()[1]["status"], "approved");

    // If they need approval, "Approve all" must not send yesterday's post together with today's.
    run("3", "Lunch today: soup and schnitzel for 150 crowns", "x");
    run("4", "Lunch today: soup and dumplings for 150 crowns", "x");
    EXPECT_EQ(summaries()[2], "Lunch today: soup : draft, like Lunch today: soup ");
    EXPECT_EQ(summaries()[3], "Lunch today: soup : draft");
}

TEST_F(AnswerPosts, OfATeamCanBeCorrectedInItsOriginalChat) {
    const Json monday{{"at", "2099-01-05 10:00"}};
    save(Table::settings, {{"id", "team-run:1"},
                           {"kind", "team-run"},
                           {"originConversation", "chat"},
                           {"taskIds", {"team's"}}});
    finish_run(task({item("x", "Monday", monday)}, {{"id", "team's"},
                                                    {"conversationId", "hidden"},
                                                    {"originConversation", "chat"},
                                                    {"teamRunId", "team-run:1"},
                                                    {"teamStage", "review"}}));
    finish_run(task({item("x", "Monday, better", monday)}, {{"id", "later"}, {"conversationId", "chat"}}));
    EXPECT_EQ(summaries()[0], "Monday: draft, like Monday, better");
}

TEST_F(AnswerPosts, WithoutATimeAreComparedByTheirText) {
    const auto answer = [&](const char* id, const char* text) {
        finish_run(task({item("x", text)}, {{"id", id}, {"conversationId", "chat"}}));
    };
    answer("1", "Fresh rye bread from seven o'clock on, as long as it lasts");
    answer("2", "Our scones are back");
    answer("3", "Fresh rye bread from seven o'clock");
    EXPECT_THAT(summaries(), ElementsAre("Fresh rye bread fr: draft, like Fresh rye bread fr",
                                         "Our scones are bac: draft", "Fresh rye bread fr: draft"));
}

TEST_F(AnswerPosts, ThatAreDailyAreNotVersionsOfYesterdaysPost) {
    const auto answer = [&](const char* id, const char* text) {
        finish_run(task({item("auto", text)}, {{"id", id}, {"conversationId", "chat"}}));
    };
    answer("1", "Lunch today: soup and schnitzel for 150 crowns");
    Json lunch = posts()[0];
    lunch["status"] = "sent";
    for (const int days : {-1, 40}) {  // 40: the computer's clock was ahead
        lunch["sentAt"] = base::now_seconds() + days * 24 * 3600;
        save(Table::attachments, lunch);
        answer(days < 0 ? "2" : "ahead", "Lunch today: soup and dumplings for 150 crowns");
        EXPECT_EQ(posts()[1]["status"], "approved") << days;
        const std::string made = posts()[1]["id"];
        store::delete_record(*test.lock(), Table::attachments, made);
    }
    lunch["sentAt"] = base::now_seconds() - 60;  // just sent, so the new post corrects it
    save(Table::attachments, lunch);
    answer("3", "Lunch today: soup and schnitzel for 160 crowns");
    EXPECT_EQ(posts()[1]["status"], "draft");

    // A post that is approved days after its time can be corrected while it is being sent.
    lunch.erase("sentAt");
    lunch.update({{"status", "sending"}, {"at", 1}});
    save(Table::attachments, lunch);
    answer("4", "Lunch today: soup and schnitzel for 170 crowns");
    EXPECT_THAT(summaries().back(), testing::HasSubstr("draft, like"));
}

TEST_F(AnswerPosts, OfAStoryNeedNoText) {
    save(Table::settings, channel("x", {{"platform", "instagram"}}));
    const Json photo = {file("a.png")};
    finish_run(task({item("x", "", {{"media", photo}, {"placement", "story"}}),
                     item("x", "", {{"media", photo}}), item("x", "", {{"placement", "story"}})}));
    EXPECT_THAT(texts(), ElementsAre(""));
}

TEST_F(AnswerPosts, WithoutTextAreComparedByTheirMedia) {
    save(Table::settings, channel("x", {{"platform", "instagram"}}));
    const auto answer = [&](const char* id, const char* picture, const Json& more) {
        Json story = {{"media", {file(picture, picture)}}, {"placement", "story"}};
        story.update(more);
        finish_run(task({item("x", "", story)}, {{"id", id}, {"conversationId", "chat"}}));
    };
    answer("1", "a.png", {{"at", "2099-01-05 10:00"}});
    answer("2", "other.png", {{"at", "2099-01-06 10:00"}});
    answer("3", "third one.png", Json::object());
    answer("4", "the fourth.png", Json::object());
    EXPECT_THAT(summaries(), ElementsAre(": draft", ": draft", ": draft", ": draft"));
    answer("5", "a new fifth.png", {{"at", "2099-01-05 10:00"}});
    EXPECT_EQ(summaries()[0], ": draft, like ");
}

TEST_F(AnswerPosts, MayContainCodeBlocks) {
    finish_run(task({item("x", "Try this:\n```\nmake bread\n```")}));
    EXPECT_THAT(texts(), ElementsAre("Try this:\n```\nmake bread\n```"));
}

TEST_F(AnswerPosts, AreSavedOnceAfterAnInterruption) {
    const Json ended = task({item("x", "one")});
    queue_posts_of_missed_answers(test.profile)({});
    finish_run(ended);
    queue_posts_of_missed_answers(test.profile)({});
    EXPECT_THAT(posts(), SizeIs(1));

    task({item("x", "of an earlier version")}, {{"id", "old"}});
    post("old", {{"taskId", "old"}});
    queue_posts_of_missed_answers(test.profile)({});
    EXPECT_THAT(posts(), SizeIs(2));
}

TEST_F(AnswerPosts, AreSavedAfterDaysWithoutTheApp) {
    const std::int64_t friday = base::now_seconds() - 3 * 86'400;
    task({item("x", "cut off")}, {{"createdAt", friday}});
    queue_posts_of_missed_answers(test.profile)({});
    EXPECT_THAT(texts(), ElementsAre("cut off"));
}

TEST_F(AnswerPosts, ThatAreUnreadableAreMarkedInTheTask) {
    finish_run(task({}, {{"output", "```tavrel-posts\n[{\"channel\":\"x\",\"text\":\"two\nlines\"}]\n```"}}));
    EXPECT_THAT(posts(), IsEmpty());
    EXPECT_EQ(load(Table::tasks, "t")["postsTaken"], true);
    finish_run(task({}, {{"id", "none"}, {"output", "No posts today"}}));
    EXPECT_FALSE(load(Table::tasks, "none").contains("postsTaken"));
}

TEST_F(AnswerPosts, NeedApprovalIfTheRunMayHaveReadMail) {
    const std::vector<Json> post = {item("auto", "free")};
    finish_run(task(post, {{"id", "1"}, {"activity", {{{"text", "read_mail"}}}}}));
    EXPECT_EQ(posts().back()["status"], "draft");
    finish_run(task(post, {{"id", "2"}, {"teamStage", "worker"}}));
    finish_run(task(post, {{"id", "3"}, {"reviewOf", "1"}}));
    finish_run(task(post, {{"id", "4"}, {"status", "failed"}}));
    finish_run(task(post, {{"id", "5"}, {"teamStage", "review"}, {"teamChannels", Json::array()}}));
    EXPECT_THAT(posts(), SizeIs(1));
    finish_run(task({item("others", "the team's")},
                    {{"id", "6"}, {"teamStage", "review"}, {"teamChannels", {"publish-channel:others"}}}));
    EXPECT_THAT(texts(), ElementsAre("free", "the team's"));

    // A team's posts go out unapproved only if the asking agent may publish there and nobody has read mail.
    save(Table::settings, channel("others", {{"mode", "auto"}}));
    save(Table::settings, {{"id", "team-run:1"}, {"taskIds", {"reader", "writer"}}});
    const auto status_of_teams_post = [&](const char* id, const char* name) {
        finish_run(task({item(name, "post")},
                        {{"id", id},
                         {"teamRunId", "team-run:1"},
                         {"teamStage", "review"},
                         {"teamChannels", {"publish-channel:others", "publish-channel:auto"}}}));
        return posts().back()["status"];
    };
    EXPECT_EQ(status_of_teams_post("7", "auto"), "approved");
    EXPECT_EQ(status_of_teams_post("8", "others"), "draft");
    save(Table::tasks, {{"id", "reader"}, {"activity", {{{"text", "read_mail"}}}}});
    EXPECT_EQ(status_of_teams_post("9", "auto"), "draft");
    save(Table::tasks, {{"id", "reader"}});
    test.lock()->run("UPDATE tasks SET payload='damaged' WHERE id='reader'");
    EXPECT_EQ(status_of_teams_post("10", "auto"), "draft") << "an unreadable run may have read mail";
}

TEST_F(AnswerPosts, IncludeOnlyFilesThatTheRunMayUse) {
    const TestFolder home;
    base::write_file(home.path / "private.png", "private");
    std::filesystem::create_symlink(home.path / "private.png", files.path / "link.png");
    std::filesystem::create_directory(files.path / ".ssh");
    const auto copy = [&](const char* run) {
        return promotion::import_selected_media(test.profile, "shop", file("c.png"), run)["path"];
    };
    const Json own = copy("t");
    finish_run(task({item("x", "post",
                          {{"media",
                            {home.path / "private.png", files.path / "link.png", file(".ssh/key.png"), own,
                             copy("another"), file("a.png"), 7}}})}));
    EXPECT_EQ(posts()[0]["media"], Json::array({own, file("a.png")}));

    // Files in an agent's work copy are deleted with it, so the post needs its own copies.
    const TestFolder sandbox;
    base::write_file(sandbox.path / "made.png", "made");
    finish_run(task({item("x", "post", {{"media", {sandbox.path / "made.png"}}})},
                    {{"id", "s"}, {"sandbox", sandbox.path.string()}}));
    std::filesystem::remove(sandbox.path / "made.png");
    EXPECT_EQ(base::read_file(posts()[1]["media"][0].get<std::string>(), 10), "made");
}

TEST_F(AnswerPosts, KeepTheirPicturesWhenTheChatIsDeleted) {
    const std::filesystem::path chat = test.profile.folder / "attachments/t";
    std::filesystem::create_directories(chat);
    const std::string photo = chat / "a.png";
    base::write_file(photo, "bread");
    for (const char* project : {"shop", ""})  // empty: users with a single project don't choose one
        finish_run(task({item("x", "one", {{"media", {photo}}}), item("x", "two", {{"media", {photo}}})},
                        {{"id", std::string{"t"} + project},
                         {"projectId", project},
                         {"attachments", {{{"path", photo}}}}}));
    std::filesystem::remove_all(chat);
    const std::vector<Json> all = posts();
    ASSERT_THAT(all, SizeIs(4));
    EXPECT_EQ(all[0]["media"], all[1]["media"]);
    for (const Json& post : all)
        EXPECT_EQ(base::read_file(post["media"][0].get<std::string>(), 10), "bread");
}

}  // namespace
}  // namespace publishing
