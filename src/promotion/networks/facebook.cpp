#include "promotion/networks/facebook.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/networks/post_statistics.h"

namespace networks {

namespace {

std::string page_url(const Posting& posting, std::string_view path) {
    return service_url("facebook", '/' + credential(posting.channel, "pageId") + std::string{path});
}

std::string public_url(std::string_view id) {
    return service_url("facebook-page", fmt::format("/{}", id));
}

net::Fields token_fields(const Posting& posting) {
    return {{"access_token", credential(posting.channel, "pageToken")}};
}

std::string post_video(const Posting& posting, const MediaItem& video) {
    net::MultipartForm form;
    form.add("access_token", credential(posting.channel, "pageToken"));
    form.add("description", posting.text());
    add_media(form, "source", video, video.whole());
    const Json reply = call_api(form_request(posting, page_url(posting, "/videos"), std::move(form)),
                                {"Facebook", "Facebook video", true});
    return public_url(base::text(reply, "id", credential(posting.channel, "pageId")));
}

}  // namespace

Json upload_to_page(const Posting& posting, const MediaItem& picture, const char* label) {
    net::MultipartForm form;
    form.add("access_token", credential(posting.channel, "pageToken"));
    form.add("published", "false");
    add_media(form, "source", picture, picture.whole());
    const Json reply =
        call_api(form_request(posting, page_url(posting, "/photos"), std::move(form)), {"Facebook", label});
    return base::member(reply, "id");
}

std::string post_to_facebook(const Posting& posting) {
    const auto video = std::ranges::find_if(posting.media, &MediaItem::is_video);
    if (video != posting.media.end()) return post_video(posting, *video);
    net::Fields fields = token_fields(posting);
    for (const MediaItem& picture : posting.media) {
        const Json attached{{"media_fbid", upload_to_page(posting, picture, "Facebook photo")}};
        fields.emplace_back(fmt::format("attached_media[{}]", fields.size() - 1),
                            base::serialize_json(attached));
    }
    fields.emplace_back("message", posting.text());
    const Json reply = call_api(fields_request(posting, page_url(posting, "/feed"), fields),
                                {"Facebook", "Facebook post", true});
    const auto id = base::optional_text(reply, "id");
    if (!id) throw Failure{"Facebook returned no post id", publishing::may_be_published};
    return public_url(*id);
}

std::string post_facebook_story(const Posting& posting) {
    const Json id = upload_to_page(posting, posting.media[0], "Story picture");
    if (!id.is_string()) throw Failure{"Facebook returned no picture id"};
    net::Fields fields = token_fields(posting);
    fields.emplace(fields.begin(), "photo_id", id);
    call_api(fields_request(posting, page_url(posting, "/photo_stories"), fields),
             {"Facebook", "Facebook Story", true});
    return public_url(credential(posting.channel, "pageId"));
}

std::string check_facebook(store::Profile&, const Json& channel, const std::stop_token& stop) {
    net::Request request = publishing::create_request(
        service_url("facebook", '/' + credential(channel, "pageId"),
                    {{"fields", "name"}, {"access_token", credential(channel, "pageToken")}}));
    request.stop = stop;
    const Json reply = call_api(std::move(request), {"Facebook", "Facebook check"});
    return std::string{base::text(reply, "name", "?")};
}

Json read_facebook_statistics(const Json& channel) {
    static constexpr PostListQuery posts{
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
    return read_latest_posts(channel, posts, [&](const Json& post) {
        return MetricsQuery{.item = {{"at", parse_time(post, "created_time")},
                                     {"type", "post"},
                                     {"text", excerpt(post, "message")},
                                     {"likes", total(post, "reactions")},
                                     {"comments", total(post, "comments")},
                                     {"shares", base::member(base::member(post, "shares"), "count")},
                                     {"link", base::member(post, "permalink_url")}},
                            .metrics = "post_total_media_view_unique",
                            .single_metric = "reach"};
    });
}

}  // namespace networks
