#include "promotion/publishing/publisher.h"

#include <future>

#include "base/failure.h"
#include "pictures/convert.h"
#include "pictures/edit.h"
#include "promotion/publishing/post_pictures.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/sign_in.h"
#include "publishing/shop.h"
#include "wait_until.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace publishing {
namespace {

// Stand-in for the networks: the posts that they got, and how they answer the next one.
std::mutex mutex;
std::vector<std::string> sent;
std::function<std::string(const Posting&)> respond;

std::string record_post(const Posting& posting) {
    {
        const std::lock_guard lock{mutex};
        sent.push_back(posting.text());
    }
    return respond ? respond(posting) : "https://discord.com/" + posting.text();
}
constexpr Network networks[] = {{.platform = "discord", .post = record_post},
                                {.platform = "gmail", .post = record_post},
                                {.platform = "instagram", .post = record_post}};

constexpr std::int64_t monday = 1'799'020'800;  // 4 January 2027, 00:00 UTC
constexpr std::int64_t hour = 3600;

class Publishing : public Shop {
  protected:
    Publishing() {
        sent.clear();
        respond = {};
    }
    std::vector<std::string> send() {
        sent.clear();
        publisher.send_due_posts(60);
        return sent;
    }
    Json update(const Json& changes) { return update_post(test.profile, changes); }
    std::string error_of(const Json& changes) {
        return failure_of([&] { update(changes); });
    }

    base::TestClock clock{monday + 12 * hour};
    Publisher publisher{test.profile, networks, [] { return true; }};
};

TEST_F(Publishing, SendsEachPostOnceAtItsTime) {
    post("second", {{"at", monday + 11 * hour}});
    post("first", {{"at", monday + 10 * hour}});
    post("later", {{"at", monday + 13 * hour}});
    post("draft", {{"status", "draft"}});
    EXPECT_THAT(send(), ElementsAre("first", "second"));
    EXPECT_EQ(stored("first")["status"], "sent");
    EXPECT_EQ(stored("first")["url"], "https://discord.com/first");
    EXPECT_EQ(stored("first")["sentAt"], monday + 12 * hour);
    EXPECT_THAT(send(), IsEmpty());
    clock.advance(hour);
    EXPECT_THAT(send(), ElementsAre("later"));
    EXPECT_THAT(test.desktop.notifications(),
                ElementsAre("x: post sent: first", "x: post sent: second", "x: post sent: later"));
}

TEST_F(Publishing, RespectsTheChannelsLimitAndSendingTime) {
    save(Table::settings, channel("x", {{"dailyLimit", 2}, {"sendTime", "14:00"}}));
    for (const char* const id : {"ahead", "too"})  // sent while the clock was ahead
        post(id, {{"status", "sent"}, {"sentAt", monday + 40 * 24 * hour}});
    post("exact", {{"exact", true}});
    for (const char* const id : {"one", "two"})
        post(id);
    EXPECT_THAT(send(), ElementsAre("exact"));  // it is 13:00 in the channel's time zone
    clock.advance(hour);
    EXPECT_THAT(send(), ElementsAre("one"));
    clock.advance(24 * hour - 1);
    EXPECT_THAT(send(), IsEmpty());  // 13:59, although the limit would allow it
    clock.advance(1);
    EXPECT_THAT(send(), ElementsAre("two"));
    post("three");
    save(Table::settings, channel("x", {{"enabled", false}}));
    EXPECT_THAT(send(), IsEmpty());
}

TEST_F(Publishing, DoesNotRetryPostsThatMayBePublished) {
    post("cut off", {{"status", "sending"}});
    post("lost");
    post("refused");
    respond = [](const Posting& posting) -> std::string {
        const bool is_lost = posting.text() == "lost";
        throw Failure{is_lost ? "Discord is unreachable" : "Too long", is_lost ? may_be_published : ""};
    };
    EXPECT_THAT(send(), ElementsAre("lost", "refused"));
    EXPECT_THAT(send(), IsEmpty());
    EXPECT_EQ(stored("cut off")["status"], "failed");
    EXPECT_EQ(stored("cut off")["mayBeOut"], true);
    EXPECT_EQ(stored("lost")["mayBeOut"], true);
    EXPECT_FALSE(stored("refused").contains("mayBeOut"));

    // The user has checked which posts are online.
    EXPECT_EQ(update({{"id", "post-cut off"}, {"status", "sent"}})["sentAt"], monday + 12 * hour);
    EXPECT_EQ(error_of({{"id", "post-refused"}, {"status", "sent"}}), "Invalid post status");
    respond = {};
    update({{"id", "post-lost"}, {"status", "approved"}});
    EXPECT_THAT(send(), ElementsAre("lost"));
    EXPECT_FALSE(stored("lost").contains("mayBeOut"));
    EXPECT_EQ(error_of({{"id", "post-lost"}, {"text", "new"}}), "This post was already published");
}

TEST_F(Publishing, WaitsWhileOfflineAndNeverRetriesAutomatically) {
    static bool is_online;
    is_online = false;
    Publisher laptop{test.profile, networks, [] { return is_online; }};
    post("first");
    laptop.send_due_posts(60);
    EXPECT_EQ(stored("first")["status"], "approved");
    is_online = true;
    respond = [](const Posting&) -> std::string { throw Failure{"Discord is unreachable"}; };
    laptop.send_due_posts(60);
    respond = {};
    clock.advance(24 * hour);
    laptop.send_due_posts(60);
    EXPECT_THAT(sent, ElementsAre("first"));
    EXPECT_EQ(stored("first")["status"], "failed");
    EXPECT_EQ(stored("first")["error"], "Discord is unreachable");

    update({{"id", "post-first"}, {"status", "approved"}});
    EXPECT_THAT(send(), ElementsAre("first"));
    EXPECT_EQ(stored("first")["status"], "sent");
}

TEST_F(Publishing, WaitsUntilTheUserHasSignedInAgain) {
    respond = [](const Posting&) -> std::string { throw Failure{"Sign in again", sign_in_ended}; };
    post("first");
    post("second", {{"at", 1}});
    EXPECT_THAT(send(), ElementsAre("first"));
    clock.advance(3 * 24 * hour);
    EXPECT_THAT(send(), IsEmpty());
    EXPECT_EQ(stored("first")["status"], "failed");
    EXPECT_EQ(stored("second")["status"], "approved");
    EXPECT_EQ(load(Table::settings, "publish-channel:x")["signedOut"], true);
    EXPECT_THAT(test.desktop.notifications(), ElementsAre("x: the post could not be sent: Sign in again"));

    respond = {};
    Json again = load(Table::settings, "publish-channel:x");
    again["credentials"]["webhook"] = "https://discord.com/api/webhooks/2/key";
    save_channel(*test.lock(), again);
    EXPECT_THAT(send(), ElementsAre("second"));
}

// No post fails in this case, so the expired sign-in has to be reported separately.
TEST_F(Publishing, NotifiesTheUserOnceOfAnExpiredSignIn) {
    save(Table::settings, {{"id", "promotion-account:1"},
                           {"kind", "promotion-account"},
                           {"revision", "1"},
                           {"status", "authorized"},
                           {"tokens", {{"expiresAt", monday + 13 * hour}}}});
    const Json credentials{{"connectionId", "promotion-account:1"}, {"connectionRevision", "1"}};
    save(Table::settings, channel("x", {{"platform", "gmail"}, {"credentials", credentials}}));
    post("first");
    EXPECT_THAT(send(), ElementsAre("first"));
    clock.advance(2 * hour);
    EXPECT_THAT(send(), IsEmpty());
    post("second");
    for (int pass = 0; pass < 2; ++pass)
        EXPECT_THAT(send(), IsEmpty());
    EXPECT_EQ(stored("second")["status"], "approved");
    EXPECT_THAT(test.desktop.notifications(),
                ElementsAre(testing::StartsWith("x: draft saved"),
                            "x: posts are waiting until you sign in again: Details are in Promotion."));
}

TEST_F(Publishing, IsNotBlockedByAnotherChannelsSlowNetwork) {
    save(Table::settings, channel("y"));
    std::promise<void> silence;
    respond = [end = silence.get_future().share()](const Posting& posting) {
        if (posting.text() == "slow") end.wait();
        return "https://discord.com/" + posting.text();
    };
    const auto is_sent = [&](const char* id) { return stored(id)["status"] == "sent"; };
    post("slow");
    post("after it", {{"at", 1}});
    post("other", {{"channelId", "publish-channel:y"}});
    auto outcomes = std::async([&] { return publisher.send_due_posts(60); });
    wait_until([&] { return is_sent("other"); }, "the other channel's post");
    post("just approved", {{"channelId", "publish-channel:y"}});
    EXPECT_EQ(publisher.send_due_posts(60), Json::array());
    wait_until([&] { return is_sent("just approved"); }, "the post that was approved meanwhile");
    EXPECT_EQ(stored("slow")["status"], "sending");
    EXPECT_EQ(stored("after it")["status"], "approved");
    silence.set_value();
    EXPECT_EQ(outcomes.get().size(), 4u);
    EXPECT_TRUE(is_sent("after it"));
}

TEST_F(Publishing, MarksPostsInterruptedByTheAppsExitAsFailed) {
    post("one");
    post("two");
    std::stop_source end;
    respond = [&](const Posting&) -> std::string {
        end.request_stop();
        throw Failure{"Discord is unreachable"};
    };
    publisher.send_due_posts({}, end.get_token());
    EXPECT_EQ(stored("one")["status"], "sending");
    EXPECT_EQ(stored("two")["status"], "approved");
    respond = {};
    EXPECT_THAT(send(), ElementsAre("two"));
    EXPECT_EQ(stored("one")["mayBeOut"], true);
}

TEST_F(Publishing, SendsOnlyTheApprovedContent) {
    const std::string photo = file("a.png", "old");
    post("photo", {{"status", "draft"}, {"media", {photo}}});
    const Json approved = update({{"id", "post-photo"},
                                  {"status", "approved"},
                                  {"text", "Fresh bread"},
                                  {"at", monday + 8 * hour},
                                  {"exact", true}});
    EXPECT_EQ(approved["text"], "Fresh bread");
    EXPECT_EQ(approved["at"], monday + 8 * hour);
    file("a.png", "new");
    EXPECT_THAT(send(), IsEmpty());
    EXPECT_EQ(stored("photo")["error"],
              "A file of this post changed after approval. Approve the post again.");

    const Json seen = newest_posts(*test.lock()).at(0)["mediaState"];
    file("a.png", "newest");
    EXPECT_EQ(error_of({{"id", "post-photo"}, {"status", "approved"}, {"mediaState", seen}}),
              "The pictures of this post have changed meanwhile; look at it again");
    file("a.png", "new");

    update({{"id", "post-photo"}, {"status", "approved"}});
    respond = [](const Posting& posting) {
        std::uint64_t budget = 100;
        return read_attachment(posting.media.at(0), budget);
    };
    send();
    EXPECT_EQ(stored("photo")["url"], "new");

    // The approval is for the file as it is sent, without its location. Migration: earlier versions approved
    // the unchanged file.
    const std::string kitchen = file("b.png", R"(<rdf:RDF exif:GPSLatitude="50"></rdf:RDF>)");
    const std::string leaves = R"(<rdf:RDF exif:GPSLatitude="  "></rdf:RDF>)";
    post("kitchen", {{"status", "draft"}, {"media", {kitchen}}});
    EXPECT_EQ(update({{"id", "post-kitchen"}, {"status", "approved"}})["mediaDigest"],
              base::sha256_hex(kitchen + leaves));
    post("old",
         {{"media", {kitchen}}, {"mediaDigest", base::sha256_hex(kitchen + base::read_file(kitchen, 99))}});
    send();
    EXPECT_EQ(stored("kitchen")["url"], leaves);
    EXPECT_EQ(stored("old")["url"], leaves);
    EXPECT_EQ(error_of({{"id", "post-gone"}, {"status", "approved"}}), "Post not found");
    EXPECT_EQ(failure_of([&] { check_post_media(*test.lock(), "post-photo", file("b.png")); }),
              "This file does not belong to the post");
}

TEST_F(Publishing, NamesEmailAttachmentsAsInTheLibrary) {
    respond = [](const Posting& posting) { return posting.media.at(0).name(); };
    save(Table::settings, {{"id", "promotion-account:1"},
                           {"kind", "promotion-account"},
                           {"revision", "1"},
                           {"status", "authorized"}});
    save(Table::settings,
         channel("mail",
                 {{"platform", "gmail"},
                  {"credentials", {{"connectionId", "promotion-account:1"}, {"connectionRevision", "1"}}}}));
    save(Table::attachments, {{"id", "media-1"}, {"kind", "promotion-asset"}, {"name", "Menu in May"}});
    const std::string copy = file("media-1.png");
    post("letter", {{"channelId", "publish-channel:mail"}, {"media", {copy}}});
    post("post", {{"media", {copy}}});
    send();
    EXPECT_EQ(stored("letter")["url"], "Menu in May.png");
    EXPECT_EQ(stored("post")["url"], "media-1.png") << "public posts don't contain the name in the library";
}

TEST_F(Publishing, ChecksTheNetworksLimitsBeforeApproval) {
    const std::string photo = file("photo.png");
    const std::string video = file("film.mp4");
    const struct {
        const char* platform;
        Json post;
        std::string sentence;
    } cases[] = {
        {"instagram", {{"media", Json::array()}}, "Instagram needs exactly one picture or one Reel video"},
        {"facebook",
         {{"media", {video}}, {"placement", "story"}},
         "A Facebook Story here is one picture (video Stories: post them in Facebook)"},
        {"tiktok", {{"media", {photo}}}, "A TikTok post needs a video"},
        {"youtube",
         {{"media", {video}}, {"title", std::string(101, 't')}},
         "YouTube takes titles of up to 100 characters"},
        {"discord",
         {{"text", std::string(2001, 'a')}},
         "Discord takes up to 2000 characters. This one has 2001."},
        {"x", {{"text", std::string(281, 'a')}}, ""},  // paying users may write more
        {"instagram", {{"media", {photo}}, {"text", std::string(2200, 'a')}}, ""},
    };
    for (const auto& [platform, changes, sentence] : cases) {
        save(Table::settings, channel("x", {{"platform", platform}}));
        Json draft = changes;
        draft["status"] = "draft";
        post("draft", draft);
        EXPECT_EQ(error_of({{"id", "post-draft"}, {"status", "approved"}}), sentence) << platform;
    }
}

TEST_F(Publishing, AdaptsPhotosToTheNetworksLimits) {
    const std::string wide = file("wide.png");
    pictures::write_gradient_backdrop(wide, {3000, 1000}, {200, 120, 40}, {20, 60, 50});
    save(Table::settings, channel("x", {{"platform", "instagram"}}));
    post("wide", {{"status", "draft"}, {"media", {wide}}});
    update({{"id", "post-wide"}, {"status", "approved"}});
    respond = [&](const Posting& posting) {
        const MediaItem& item = posting.media.at(0);
        const auto size = pictures::picture_size(file("sent.jpg", item.bytes(0, item.size)));
        return item.name() + ' ' + std::to_string(size->width) + 'x' + std::to_string(size->height);
    };
    send();
    EXPECT_EQ(stored("wide")["url"], "wide.jpg 1910x1000") << stored("wide")["error"];
}

TEST_F(Publishing, ShowsThePicturesOfAPost) {
    const std::string photo = file("photo.jpg");
    pictures::write_gradient_backdrop(photo, {1200, 900}, {200, 120, 40}, {20, 60, 50});
    post("photo", {{"media", {file("damaged.png"), photo}}});
    const std::string shown = post_picture(test.profile, "post-photo/1");
    EXPECT_TRUE(shown.starts_with("\xFF\xD8"));
    EXPECT_LT(shown.size(), base::read_file(photo, 16 << 20).size());
    for (const char* const id : {"post-photo/0", "post-photo/2", "post-gone/0", "post-photo"})
        EXPECT_THROW(post_picture(test.profile, id), Failure) << id;
}

TEST_F(Publishing, ListsUnsentPostsBeforeManySentOnes) {
    post("waits", {{"status", "draft"}, {"createdAt", 1}});
    for (int i = 2; i <= 302; ++i)
        post(std::to_string(i), {{"status", "sent"}, {"createdAt", i}});
    const Json shown = newest_posts(*test.lock());
    ASSERT_EQ(shown.size(), 300u);
    EXPECT_EQ(shown[0]["id"], "post-302");
    EXPECT_EQ(shown[298]["id"], "post-4");
    EXPECT_EQ(shown[299]["id"], "post-waits");
}

TEST_F(Publishing, HasAnOverviewForThePhone) {
    post("sent", {{"status", "sent"}, {"at", 1}, {"sentAt", 500}});
    post("no", {{"status", "rejected"}, {"at", 600}});
    post("broken", {{"status", "failed"}, {"at", 400}, {"error", std::string(500, 'e')}});
    Json forum = channel("forum", {{"platform", "reddit"}, {"signedOut", true}});
    forum["credentials"] = {{"subreddit", "roses"}};
    save(Table::settings, forum);
    post("draft", {{"status", "draft"}, {"channelId", "publish-channel:gone"}});
    for (int i = 45; i > 0; --i)
        post("planned " + std::to_string(i), {{"at", i}});
    const Json overview = posts_overview(*test.lock());
    const Json& channels = overview["channels"];
    EXPECT_EQ(channels[0]["signedOut"], false);
    EXPECT_EQ(channels[0]["byHand"], false);
    EXPECT_EQ(channels[1], Json({{"id", "publish-channel:forum"},
                                 {"name", "forum"},
                                 {"platform", "reddit"},
                                 {"enabled", true},
                                 {"mode", "approve"},
                                 {"sendTime", nullptr},
                                 {"dailyLimit", 3},
                                 {"signedOut", true},
                                 {"byHand", true}}));
    ASSERT_EQ(overview["scheduled"].size(), 30u);
    EXPECT_EQ(overview["scheduled"][0]["id"], "post-planned 1");
    EXPECT_EQ(overview["scheduled"][0]["channel"], "x");
    ASSERT_EQ(overview["done"].size(), 3u);
    EXPECT_EQ(overview["done"][0]["id"], "post-no");
    EXPECT_EQ(overview["done"][2]["error"], std::string(200, 'e'));
    const Json drafts = posts_to_approve(*test.lock());
    ASSERT_EQ(drafts.size(), 1u);
    EXPECT_EQ(drafts[0]["channel"], "");
}

}  // namespace
}  // namespace publishing
