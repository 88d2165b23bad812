#include "promotion/publishing/limits.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"
#include "pictures/fitting.h"
#include "promotion/publishing/location_metadata.h"
#include "publishing_texts.h"

namespace publishing {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::MediaCount, least, most, leastVideos, mostVideos,
                                                videoAlone, refusal)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::Photo, megabytes, megapixels, tallest, widest)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::TotalSize, megabytes, refusal)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits, name, longest, longestTitle, paid, visible, hashtags,
                                                usual, feed, story, picture, video, together)

namespace {

const std::map<std::string, Limits, std::less<>>& table() {
    static const auto rows = Json::parse(texts::networks).get<std::map<std::string, Limits, std::less<>>>();
    return rows;
}

bool is_story(const Json& post) {
    return base::text_equals(post, "placement", "story");
}

void replace_content(MediaItem& item, std::string_view bytes) {
    base::or_fail("Cannot copy selected media", [&] {
        if (::ftruncate(item.file.get(), 0) != 0 || ::lseek(item.file.get(), 0, SEEK_SET) != 0)
            throw Failure{"no room"};
        base::write_all(item.file.get(), bytes);
    });
    item.size = bytes.size();
}

// Adapts a photo to the network's limits. Videos, GIFs and unreadable files stay as they are.
void fit_to_network(MediaItem& item, const Limits::Photo& limits, bool is_in_feed) {
    if (item.is_video() || item.type == "image/gif") return;
    const auto jpeg =
        pictures::fit_to_bounds(item.bytes(0, item.size), {.bytes = limits.megabytes << 20,
                                                           .pixels = limits.megapixels * 1'000'000,
                                                           .tallest = is_in_feed ? limits.tallest : 0,
                                                           .widest = is_in_feed ? limits.widest : 0});
    if (!jpeg) return;
    replace_content(item, *jpeg);
    item.type = "image/jpeg";
    item.display_name = item.path.stem().string() + ".jpg";
}

}  // namespace

const Limits* find_limits(std::string_view platform) {
    const auto row = table().find(platform);
    return row == table().end() ? nullptr : &row->second;
}

const Limits& limits_of(const Json& channel) {
    static const Limits none;
    const Limits* const known = find_limits(base::text(channel, "platform"));
    return known ? *known : none;
}

void check_text_length(const Json& channel, const Json& post) {
    const Limits& limits = limits_of(channel);
    const std::size_t length = base::count_characters(base::text(post, "text"));
    if (limits.longest > 0 && !limits.paid && length > limits.longest && !is_story(post))
        throw Failure{fmt::format("{} takes up to {} characters. This one has {}.", limits.name,
                                  limits.longest, length)};
    if (limits.longestTitle > 0 && base::count_characters(base::text(post, "title")) > limits.longestTitle)
        throw Failure{
            fmt::format("{} takes titles of up to {} characters", limits.name, limits.longestTitle)};
}

void check_media_count(const Json& channel, const Json& post, const std::vector<MediaItem>& media) {
    const Limits& limits = limits_of(channel);
    const Limits::MediaCount& allowed = is_story(post) ? limits.story : limits.feed;
    const auto videos = static_cast<std::size_t>(std::ranges::count_if(media, &MediaItem::is_video));
    if (media.size() < allowed.least || media.size() > allowed.most || videos < allowed.leastVideos ||
        videos > allowed.mostVideos)
        throw Failure{allowed.refusal.empty() ? "A post can include at most four media files"
                                              : allowed.refusal};
}

bool shows_all_media(const Json& channel, const std::vector<MediaItem>& media) {
    return media.size() < 2 || !limits_of(channel).feed.videoAlone ||
           std::ranges::none_of(media, &MediaItem::is_video);
}

std::vector<MediaItem> prepare_outgoing_media(const std::filesystem::path& profile, const Json& channel,
                                              const Json& post) {
    std::vector<MediaItem> media = open_media(profile, base::texts(post, "media"));
    check_media_count(channel, post, media);
    const Limits& limits = limits_of(channel);
    std::uint64_t total_bytes = 0;
    for (MediaItem& item : media) {
        remove_location(item);
        fit_to_network(item, limits.picture, !is_story(post));
        total_bytes += item.size;
    }
    if (limits.together.megabytes > 0 && total_bytes > limits.together.megabytes << 20)
        throw Failure{limits.together.refusal};
    return media;
}

}  // namespace publishing
