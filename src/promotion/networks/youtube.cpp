#include "promotion/networks/youtube.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "promotion/connected/ask.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

std::string begin_upload(const Posting& posting, const Access& access, const MediaItem& video) {
    const std::string_view title = base::text(posting.post, "title");
    if (base::trim(title).empty() || base::count_characters(title) > 100)
        throw Failure{"YouTube needs a title of 1–100 characters"};
    net::Request request = service_request(
        posting, access,
        address("youtube", "/videos", {{"uploadType", "resumable"}, {"part", "snippet,status"}}),
        Json{{"snippet", {{"title", title}, {"description", posting.text()}}},
             {"status", {{"privacyStatus", base::text(posting.credentials(), "privacy", "private")}}}});
    request.headers.emplace_back("X-Upload-Content-Length", std::to_string(video.size));
    request.headers.emplace_back("X-Upload-Content-Type", video.type);
    request.once = true;
    const net::Response response =
        connected::send(std::move(request), "YouTube upload initialization failed");
    if (!response.is_success())
        publishing::throw_refused(
            response, "YouTube",
            fmt::format(
                "YouTube rejected the upload (HTTP {}). Check authorization, quota and app verification.",
                response.status),
            "");
    const std::string place{response.header("location")};
    if (place.empty()) throw Failure{"YouTube did not return an upload session"};
    return checked_address("youtube-uploads", place);
}

}  // namespace

std::string post_to_youtube(const Posting& posting) {
    const Access access = access_to(posting);
    const MediaItem& video = posting.media[0];
    net::Request request = service_request(posting, access, begin_upload(posting, access, video), "PUT");
    request.headers.emplace_back("Content-Type", video.type);
    request.parts = {video.whole()};
    const Json reply =
        connected::ask(std::move(request), "YouTube upload interrupted; check the channel before retrying",
                       publishing::may_be_out);
    const std::string_view id = base::text(reply, "id");
    if (!base::is_plain_id(id)) throw Failure{"YouTube returned no video ID", publishing::may_be_out};
    return address("youtube-page", fmt::format("/watch?v={}", id));
}

}  // namespace networks
