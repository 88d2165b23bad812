#include "promotion/networks/instagram.h"

#include "base/failure.h"
#include "base/text.h"
#include "promotion/networks/facebook.h"
#include "promotion/networks/instagram_video.h"
#include "promotion/networks/post_statistics.h"

namespace networks {

namespace {

std::string account_url(const Posting& posting, std::string_view path) {
    return service_url("facebook", '/' + credential(posting.channel, "igUserId") + std::string{path});
}

std::string home_url() {
    return service_url("instagram-page", "/");
}

net::Request field_request(const Posting& posting, std::string_view id, const char* field) {
    net::Request request = publishing::create_request(
        service_url("facebook", '/' + net::percent_encode(id),
                    {{"fields", field}, {"access_token", credential(posting.channel, "pageToken")}}));
    request.stop = posting.stop;
    return request;
}

// Uploads the picture to the Facebook Page and returns its address, as Instagram accepts nothing else.
std::string upload_picture(const Posting& posting, const char* label) {
    const Json id = upload_to_page(posting, posting.media[0], label);
    if (!id.is_string()) throw Failure{"Facebook returned no picture id"};
    const Json reply =
        call_api(field_request(posting, id.get_ref<const std::string&>(), "images"), {"Facebook", label});
    const Json& images = base::array(reply, "images");
    const auto found = images.empty() ? std::nullopt : base::optional_text(images[0], "source");
    if (!found) throw Failure{"Facebook returned no picture address"};
    return *found;
}

// Creates the container that `fields` describe, waits until it is ready and publishes it.
Json publish_picture(const Posting& posting, net::Fields fields, const char* label) {
    fields.emplace_back("access_token", credential(posting.channel, "pageToken"));
    const Json made =
        call_api(fields_request(posting, account_url(posting, "/media"), fields), {"Instagram", label});
    const auto container = base::optional_text(made, "id");
    if (!container) throw Failure{"Instagram returned no media id"};
    const std::string status = wait_for_container(
        [&] {
            return call_api(field_request(posting, *container, "status_code"), {"Instagram", label});
        },
        posting.stop);
    if (status != "FINISHED")
        throw Failure{"Instagram could not prepare the picture; no publish request was sent"};
    return call_api(fields_request(posting, account_url(posting, "/media_publish"),
                                   {{"creation_id", *container}, fields.back()}),
                    {"Instagram", label, true});
}

std::string find_post_url(const Posting& posting, std::string_view id) {
    try {
        return std::string{
            base::text(call_api(field_request(posting, id, "permalink"), {"Instagram", "Instagram link"}),
                       "permalink", home_url())};
    } catch (const Failure&) {
        return home_url();  // the post is published anyway
    }
}

}  // namespace

std::string post_to_instagram(const Posting& posting) {
    if (posting.media[0].is_video()) return publish_video(posting, "REELS");
    constexpr std::size_t max_caption_length = 2200;
    const Json reply = publish_picture(
        posting,
        {{"image_url", upload_picture(posting, "Instagram picture")},
         {"caption",
          std::string{base::first_characters(base::text(posting.post, "text"), max_caption_length)}}},
        "Instagram post");
    const auto id = base::optional_text(reply, "id");
    if (!id) throw Failure{"Instagram returned no post id", publishing::may_be_published};
    return find_post_url(posting, *id);
}

std::string post_instagram_story(const Posting& posting) {
    if (posting.media[0].is_video()) return publish_video(posting, "STORIES");
    publish_picture(posting,
                    {{"image_url", upload_picture(posting, "Story picture")}, {"media_type", "STORIES"}},
                    "Instagram Story");
    return home_url();
}

std::string check_instagram(store::Profile&, const Json& channel, const std::stop_token& stop) {
    net::Request request = publishing::create_request(
        service_url("facebook", '/' + credential(channel, "igUserId"),
                    {{"fields", "username"}, {"access_token", credential(channel, "pageToken")}}));
    request.stop = stop;
    const Json reply = call_api(std::move(request), {"Instagram", "Instagram check"});
    return '@' + std::string{base::text(reply, "username", "?")};
}

Json read_instagram_statistics(const Json& channel) {
    static constexpr PostListQuery posts{
        .network = "Instagram",
        .label = "Instagram results",
        .account = "igUserId",
        .list = "/media",
        .fields = "id,caption,timestamp,media_type,media_product_type,like_count,comments_count,permalink",
        .notice =
            "Reach and saves are missing: reconnect Instagram with the insights permission to see them."};
    return read_latest_posts(channel, posts, [](const Json& post) {
        const bool is_reel = base::text_equals(post, "media_product_type", "REELS");
        return MetricsQuery{
            .item = {{"at", parse_time(post, "timestamp")},
                     {"type", base::text(post, "media_product_type", base::text(post, "media_type"))},
                     {"text", excerpt(post, "caption")},
                     {"likes", base::member(post, "like_count")},
                     {"comments", base::member(post, "comments_count")},
                     {"link", base::member(post, "permalink")}},
            .metrics = is_reel ? "reach,saved,shares,views" : "reach,saved,shares"};
    });
}

}  // namespace networks
