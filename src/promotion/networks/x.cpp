#include "promotion/networks/x.h"

#include <algorithm>

#include "base/background.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/connected_accounts/tokens.h"
#include "promotion/networks/oauth1.h"
#include "promotion/publishing/channel.h"

namespace networks {

namespace {

// Authorizes a request. Apps that were registered before 2027 may still sign each request; all others use the
// token from a sign-in.
void authorize_request(const promotion::WorkspaceAccess& workspace, const Json& channel,
                       net::Request& request, const net::Fields& query = {}) {
    if (publishing::current_tokens(channel).is_object()) {
        request.headers.emplace_back("Authorization",
                                     "Bearer " + connected_accounts::token_of_channel(workspace, channel));
        return;
    }
    const Keys keys{credential(channel, "apiKey"), credential(channel, "apiSecret"),
                    credential(channel, "accessToken"), credential(channel, "accessSecret")};
    const std::string_view url = request.url;
    request.headers.emplace_back(
        "Authorization", sign_request(keys, request.method, url.substr(0, url.find('?')), query,
                                      base::replace_all(base::new_uuid(), "-", ""), base::now_seconds()));
}

Json call_authorized(const Posting& posting, net::Request request, const publishing::RequestInfo& info) {
    authorize_request(posting.profile, posting.channel, request);
    return call_api(std::move(request), info);
}

std::string id_of_media(const Json& reply) {
    const auto id = base::optional_text(base::member(reply, "data"), "id");
    if (!id) throw Failure{"X returned no media id"};
    return *id;
}

std::string upload_picture(const Posting& posting, const MediaItem& picture) {
    net::MultipartForm form;
    form.add("media_category", "tweet_image");
    add_media(form, "media", picture, picture.whole());
    return id_of_media(
        call_authorized(posting, form_request(posting, service_url("x", "/media/upload"), std::move(form)),
                        {"X", "X image upload", false, "X media upload failed"}));
}

Json fetch_upload_status(const Posting& posting, const std::string& media) {
    const net::Fields query{{"command", "STATUS"}, {"media_id", media}};
    net::Request request = publishing::create_request(service_url("x", "/media/upload", query));
    request.stop = posting.stop;
    authorize_request(posting.profile, posting.channel, request, query);
    return call_api(std::move(request), {"X", "X video status", false, "X video status failed"});
}

void wait_until_processed(const Posting& posting, const std::string& media, Json answer) {
    constexpr int max_polls = 60;
    for (int polls = 0; polls < max_polls; ++polls) {
        const Json& processing = base::member(base::member(answer, "data"), "processing_info");
        const std::string_view state = base::text(processing, "state", "succeeded");
        if (state == "succeeded") return;
        if (state == "failed") throw Failure{"X could not process the video"};
        const std::int64_t pause = base::integer(processing, "check_after_secs", 5);
        base::wait(std::chrono::seconds{std::clamp<std::int64_t>(pause < 0 ? 5 : pause, 1, 30)},
                   posting.stop);
        answer = fetch_upload_status(posting, media);
    }
    throw Failure{"X video processing took too long"};
}

// Uploads a video or GIF and returns its id.
std::string upload_video(const Posting& posting, const MediaItem& video) {
    constexpr std::uint64_t chunk_size = 4 << 20;
    const char* const category = video.is_video() ? "tweet_video" : "tweet_gif";
    constexpr publishing::RequestInfo info{"X", "X video upload", false, "X video upload failed"};
    const auto call_upload_api = [&](net::Request request) {
        return call_authorized(posting, std::move(request), info);
    };
    const std::string media = id_of_media(call_upload_api(json_request(
        posting, service_url("x", "/media/upload/initialize"),
        {{"media_type", video.type}, {"total_bytes", video.size}, {"media_category", category}})));
    const std::string upload_url = service_url("x", "/media/upload/" + net::percent_encode(media));
    for (std::uint64_t from = 0; from < video.size; from += chunk_size) {
        net::MultipartForm form;
        form.add("segment_index", std::to_string(from / chunk_size));
        add_media(form, "media", video, video.range(from, std::min(chunk_size, video.size - from)));
        call_upload_api(form_request(posting, upload_url + "/append", std::move(form)));
    }
    wait_until_processed(posting, media, call_upload_api(post_request(posting, upload_url + "/finalize")));
    return media;
}

}  // namespace

std::string post_to_x(const Posting& posting) {
    Json post{{"text", posting.text()}};
    for (const MediaItem& item : posting.media)
        post["media"]["media_ids"].push_back(item.is_video() || item.type == "image/gif"
                                                 ? upload_video(posting, item)
                                                 : upload_picture(posting, item));
    const Json reply = call_authorized(posting, json_request(posting, service_url("x", "/tweets"), post),
                                       {"X", "X post", true});
    const auto id = base::optional_text(base::member(reply, "data"), "id");
    if (!id) throw Failure{"X returned no post id", publishing::may_be_published};
    return service_url("x-page", "/i/web/status/" + *id);
}

std::string check_x(store::Profile& profile, const Json& channel, const std::stop_token& stop) {
    net::Request request = publishing::create_request(service_url("x", "/users/me"));
    request.stop = stop;
    authorize_request(profile, channel, request);
    const Json reply = call_api(std::move(request), {"X", "X check"});
    return '@' + std::string{base::text(base::member(reply, "data"), "username", "?")};
}

}  // namespace networks
