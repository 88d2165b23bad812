#include "promotion/networks/facebook.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/networks/results.h"

namespace networks {

namespace {

std::string page(const Posting& posting, std::string_view path) {
    return address("facebook", '/' + key(posting.channel, "pageId") + std::string{path});
}

std::string shown_at(std::string_view id) {
    return address("facebook-page", fmt::format("/{}", id));
}

net::Fields token_of(const Posting& posting) {
    return {{"access_token", key(posting.channel, "pageToken")}};
}

std::string post_video(const Posting& posting, const MediaItem& video) {
    net::Form form;
    form.add("access_token", key(posting.channel, "pageToken"));
    form.add("description", posting.text());
    add_media(form, "source", video, video.whole());
    const Json reply = ask(with_form(posting, page(posting, "/videos"), std::move(form)),
                           {"Facebook", "Facebook video", true});
    return shown_at(base::text(reply, "id", key(posting.channel, "pageId")));
}

}  // namespace

Json upload_to_page(const Posting& posting, const MediaItem& picture, const char* label) {
    net::Form form;
    form.add("access_token", key(posting.channel, "pageToken"));
    form.add("published", "false");
    add_media(form, "source", picture, picture.whole());
    const Json reply =
        ask(with_form(posting, page(posting, "/photos"), std::move(form)), {"Facebook", label});
    return base::member(reply, "id");
}

std::string post_to_facebook(const Posting& posting) {
    const auto video = std::ranges::find_if(posting.media, &MediaItem::is_video);
    if (video != posting.media.end()) return post_video(posting, *video);
    net::Fields fields = token_of(posting);
    for (const MediaItem& picture : posting.media) {
        const Json attached{{"media_fbid", upload_to_page(posting, picture, "Facebook photo")}};
        fields.emplace_back(fmt::format("attached_media[{}]", fields.size() - 1), base::write_json(attached));
    }
    fields.emplace_back("message", posting.text());
    const Json reply =
        ask(with_fields(posting, page(posting, "/feed"), fields), {"Facebook", "Facebook post", true});
    const auto id = base::optional_text(reply, "id");
    if (!id) throw Failure{"Facebook returned no post id", publishing::may_be_out};
    return shown_at(*id);
}

std::string post_facebook_story(const Posting& posting) {
    const Json id = upload_to_page(posting, posting.media[0], "Story picture");
    if (!id.is_string()) throw Failure{"Facebook returned no picture id"};
    net::Fields fields = token_of(posting);
    fields.emplace(fields.begin(), "photo_id", id);
    ask(with_fields(posting, page(posting, "/photo_stories"), fields), {"Facebook", "Facebook Story", true});
    return shown_at(key(posting.channel, "pageId"));
}

std::string check_facebook(store::Profile&, const Json& channel, const std::stop_token& stop) {
    net::Request request =
        publishing::request_to(address("facebook", '/' + key(channel, "pageId"),
                                       {{"fields", "name"}, {"access_token", key(channel, "pageToken")}}));
    request.stop = stop;
    const Json reply = ask(std::move(request), {"Facebook", "Facebook check"});
    return std::string{base::text(reply, "name", "?")};
}

Json facebook_results(const Json& channel) {
    static constexpr LatestPosts posts{
        .network = "Facebook",
        .label = "Facebook results",
        .account = "pageId",
        .list = "/posts",
        .fields =
            "id,message,created_time,permalink_url,shares,reactions.summary(true).limit(0),comments."
            "summary(true).limit(0)",
        .notice = "Reach is missing: reconnect Facebook with the read insights permission to see it."};
    const auto total = [](const Json& post, const char* member) {
        return base::member(base::member(base::member(post, member), "summary"), "total_count");
    };
    return read_latest(channel, posts, [&](const Json& post) {
        return Asked{.item = {{"at", time_of(post, "created_time")},
                              {"type", "post"},
                              {"text", beginning_of(post, "message")},
                              {"likes", total(post, "reactions")},
                              {"comments", total(post, "comments")},
                              {"shares", base::member(base::member(post, "shares"), "count")},
                              {"link", base::member(post, "permalink_url")}},
                     .figures = "post_total_media_view_unique",
                     .only_figure = "reach"};
    });
}

}  // namespace networks
