#include "promotion/networks/tiktok.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/connected_accounts/tokens.h"

namespace networks {

namespace {

// Pieces of an upload. TikTok accepts small videos whole, others in pieces of which the last may be larger.
struct UploadChunks {
    explicit UploadChunks(std::uint64_t total)
        : size(total),
          chunk_size(total <= 64 << 20 ? total : 10 << 20),
          count(std::max<std::uint64_t>(1, total / chunk_size)) {}
    std::uint64_t end_of(std::uint64_t number) const {
        return number + 1 == count ? size : (number + 1) * chunk_size;
    }
    std::uint64_t size;
    std::uint64_t chunk_size;
    std::uint64_t count;
};

std::string begin_upload(const Posting& posting, const std::string& token, const UploadChunks& chunks) {
    net::Request request = json_request(posting, service_url("tiktok", "/post/publish/inbox/video/init/"),
                                        {{"source_info",
                                          {{"source", "FILE_UPLOAD"},
                                           {"video_size", chunks.size},
                                           {"chunk_size", chunks.chunk_size},
                                           {"total_chunk_count", chunks.count}}}});
    request.headers.emplace_back("Authorization", "Bearer " + token);
    request.no_retry = true;
    const Json reply = call_api(std::move(request), {"TikTok", "TikTok upload"});
    const auto given = base::optional_text(base::member(reply, "data"), "upload_url");
    if (!given) throw Failure{"TikTok returned no upload address"};
    const auto url = net::allowed_service_url("tiktok-uploads", *given);
    if (!url) throw Failure{"TikTok named an unexpected upload address; the video was not sent"};
    return url->text();
}

void upload(const Posting& posting, const std::string& url, const MediaItem& video,
            const UploadChunks& chunks) {
    for (std::uint64_t number = 0; number < chunks.count; ++number) {
        const std::uint64_t from = number * chunks.chunk_size;
        const std::uint64_t end = chunks.end_of(number);
        net::Request request = post_request(posting, url);
        request.method = "PUT";
        request.headers.emplace_back("Content-Type", "video/mp4");
        request.headers.emplace_back("Content-Range",
                                     fmt::format("bytes {}-{}/{}", from, end - 1, chunks.size));
        request.parts = {video.range(from, end - from)};
        request.no_retry = true;
        const bool is_last = number + 1 == chunks.count;
        const net::Response response =
            publishing::send(std::move(request), {"TikTok", "TikTok upload", is_last});
        if (!response.is_success())
            publishing::throw_refused(response, "TikTok",
                                      fmt::format("TikTok refused the upload ({})", response.status),
                                      is_last ? publishing::may_be_published : "");
    }
}

}  // namespace

std::string post_to_tiktok(const Posting& posting) {
    const auto video = std::ranges::find_if(posting.media, &MediaItem::is_video);
    const std::string token = connected_accounts::token_of_channel(posting.profile, posting.channel);
    const UploadChunks chunks{video->size};
    upload(posting, begin_upload(posting, token, chunks), *video, chunks);
    return service_url("tiktok-page", "/");
}

std::string check_tiktok(store::Profile& profile, const Json& channel, const std::stop_token&) {
    connected_accounts::token_of_channel(profile, channel);
    return "TikTok (videos go to your TikTok inbox)";
}

}  // namespace networks
