#include "promotion/networks/youtube.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

std::string begin_upload(const Posting& posting, const Access& access, const MediaItem& video) {
    const std::string_view title = base::text(posting.post, "title");
    if (base::trim(title).empty() || base::count_characters(title) > 100)
        throw Failure{"YouTube needs a title of 1–100 characters"};
    net::Request request = service_request(
        posting, access,
        service_url("youtube", "/videos", {{"uploadType", "resumable"}, {"part", "snippet,status"}}),
        Json{{"snippet", {{"title", title}, {"description", posting.text()}}},
             {"status", {{"privacyStatus", base::text(posting.credentials(), "privacy", "private")}}}});
    request.headers.emplace_back("X-Upload-Content-Length", std::to_string(video.size));
    request.headers.emplace_back("X-Upload-Content-Type", video.type);
    request.no_retry = true;
    const net::Response response =
        connected_accounts::send(std::move(request), "YouTube upload initialization failed");
    if (!response.is_success())
        publishing::throw_refused(
            response, "YouTube",
            fmt::format(
                "YouTube rejected the upload (HTTP {}). Check authorization, quota and app verification.",
                response.status),
            "");
    const std::string upload_url{response.header("location")};
    if (upload_url.empty()) throw Failure{"YouTube did not return an upload session"};
    return allowed_upload_url("youtube-uploads", upload_url);
}

}  // namespace

std::string post_to_youtube(const Posting& posting) {
    const Access access = access_to(posting);
    const MediaItem& video = posting.media[0];
    net::Request request = service_request(posting, access, begin_upload(posting, access, video), "PUT");
    request.headers.emplace_back("Content-Type", video.type);
    request.parts = {video.whole()};
    const Json reply = connected_accounts::call_api(
        std::move(request), "YouTube upload interrupted; check the channel before retrying",
        publishing::may_be_published);
    const std::string_view id = base::text(reply, "id");
    if (!base::is_plain_id(id)) throw Failure{"YouTube returned no video ID", publishing::may_be_published};
    return service_url("youtube-page", fmt::format("/watch?v={}", id));
}

}  // namespace networks
