#include "promotion/networks/tiktok.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/connected/tokens.h"

namespace networks {

namespace {

// Pieces of an upload. TikTok accepts small videos whole, others in pieces of which the last may be larger.
struct Pieces {
    explicit Pieces(std::uint64_t all)
        : size(all), each(all <= 64 << 20 ? all : 10 << 20), count(std::max<std::uint64_t>(1, all / each)) {}
    std::uint64_t end_of(std::uint64_t number) const {
        return number + 1 == count ? size : (number + 1) * each;
    }
    std::uint64_t size;
    std::uint64_t each;
    std::uint64_t count;
};

std::string begin_upload(const Posting& posting, const std::string& token, const Pieces& pieces) {
    net::Request request = with_json(posting, address("tiktok", "/post/publish/inbox/video/init/"),
                                     {{"source_info",
                                       {{"source", "FILE_UPLOAD"},
                                        {"video_size", pieces.size},
                                        {"chunk_size", pieces.each},
                                        {"total_chunk_count", pieces.count}}}});
    request.headers.emplace_back("Authorization", "Bearer " + token);
    request.once = true;
    const Json reply = ask(std::move(request), {"TikTok", "TikTok upload"});
    const auto given = base::optional_text(base::member(reply, "data"), "upload_url");
    if (!given) throw Failure{"TikTok returned no upload address"};
    const auto url = net::handed_out("tiktok-uploads", *given);
    if (!url) throw Failure{"TikTok named an unexpected upload address; the video was not sent"};
    return url->text();
}

void upload(const Posting& posting, const std::string& url, const MediaItem& video, const Pieces& pieces) {
    for (std::uint64_t number = 0; number < pieces.count; ++number) {
        const std::uint64_t from = number * pieces.each;
        const std::uint64_t end = pieces.end_of(number);
        net::Request request = request_for(posting, url);
        request.method = "PUT";
        request.headers.emplace_back("Content-Type", "video/mp4");
        request.headers.emplace_back("Content-Range",
                                     fmt::format("bytes {}-{}/{}", from, end - 1, pieces.size));
        request.parts = {video.range(from, end - from)};
        request.once = true;
        const bool is_last = number + 1 == pieces.count;
        const net::Response response =
            publishing::send(std::move(request), {"TikTok", "TikTok upload", is_last});
        if (!response.is_success())
            publishing::throw_refused(response, "TikTok",
                                      fmt::format("TikTok refused the upload ({})", response.status),
                                      is_last ? publishing::may_be_out : "");
    }
}

}  // namespace

std::string post_to_tiktok(const Posting& posting) {
    const auto video = std::ranges::find_if(posting.media, &MediaItem::is_video);
    const std::string token = connected::token_of_channel(posting.profile, posting.channel);
    const Pieces pieces{video->size};
    upload(posting, begin_upload(posting, token, pieces), *video, pieces);
    return address("tiktok-page", "/");
}

std::string check_tiktok(store::Profile& profile, const Json& channel, const std::stop_token&) {
    connected::token_of_channel(profile, channel);
    return "TikTok (videos go to your TikTok inbox)";
}

}  // namespace networks
