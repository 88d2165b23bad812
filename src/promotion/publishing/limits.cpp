#include "promotion/publishing/limits.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"
#include "pictures/fitting.h"
#include "promotion/publishing/where_taken.h"
#include "publishing_texts.h"

namespace publishing {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::Number, least, most, leastVideos, mostVideos,
                                                videoAlone, refusal)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::Photo, megabytes, megapixels, tallest, widest)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits::Together, megabytes, refusal)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Limits, name, longest, longestTitle, paid, visible, hashtags,
                                                usual, feed, story, picture, video, together)

namespace {

const std::map<std::string, Limits, std::less<>>& table() {
    static const auto rows = Json::parse(texts::networks).get<std::map<std::string, Limits, std::less<>>>();
    return rows;
}

bool is_story(const Json& post) {
    return base::is_text(post, "placement", "story");
}

void replace_content(MediaItem& item, std::string_view bytes) {
    base::or_say("Cannot copy selected media", [&] {
        if (::ftruncate(item.file.get(), 0) != 0 || ::lseek(item.file.get(), 0, SEEK_SET) != 0)
            throw Failure{"no room"};
        base::write_all(item.file.get(), bytes);
    });
    item.size = bytes.size();
}

// Adapts a photo to the network's limits. Videos, GIFs and unreadable files stay as they are.
void make_fit(MediaItem& item, const Limits::Photo& takes, bool is_in_feed) {
    if (item.is_video() || item.type == "image/gif") return;
    const auto jpeg = pictures::make_fit(item.bytes(0, item.size), {.bytes = takes.megabytes << 20,
                                                                    .pixels = takes.megapixels * 1'000'000,
                                                                    .tallest = is_in_feed ? takes.tallest : 0,
                                                                    .widest = is_in_feed ? takes.widest : 0});
    if (!jpeg) return;
    replace_content(item, *jpeg);
    item.type = "image/jpeg";
    item.called = item.path.stem().string() + ".jpg";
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

void check_words(const Json& channel, const Json& post) {
    const Limits& takes = limits_of(channel);
    const std::size_t length = base::count_characters(base::text(post, "text"));
    if (takes.longest > 0 && !takes.paid && length > takes.longest && !is_story(post))
        throw Failure{
            fmt::format("{} takes up to {} characters. This one has {}.", takes.name, takes.longest, length)};
    if (takes.longestTitle > 0 && base::count_characters(base::text(post, "title")) > takes.longestTitle)
        throw Failure{fmt::format("{} takes titles of up to {} characters", takes.name, takes.longestTitle)};
}

void check_number_of_media(const Json& channel, const Json& post, const std::vector<MediaItem>& media) {
    const Limits& takes = limits_of(channel);
    const Limits::Number& number = is_story(post) ? takes.story : takes.feed;
    const auto videos = static_cast<std::size_t>(std::ranges::count_if(media, &MediaItem::is_video));
    if (media.size() < number.least || media.size() > number.most || videos < number.leastVideos ||
        videos > number.mostVideos)
        throw Failure{number.refusal.empty() ? "A post can include at most four media files"
                                             : number.refusal};
}

bool shows_all(const Json& channel, const std::vector<MediaItem>& media) {
    return media.size() < 2 || !limits_of(channel).feed.videoAlone ||
           std::ranges::none_of(media, &MediaItem::is_video);
}

std::vector<MediaItem> media_that_leaves(const std::filesystem::path& profile, const Json& channel,
                                         const Json& post) {
    std::vector<MediaItem> media = open_media(profile, base::texts(post, "media"));
    check_number_of_media(channel, post, media);
    const Limits& takes = limits_of(channel);
    std::uint64_t together = 0;
    for (MediaItem& item : media) {
        forget_where_taken(item);
        make_fit(item, takes.picture, !is_story(post));
        together += item.size;
    }
    if (takes.together.megabytes > 0 && together > takes.together.megabytes << 20)
        throw Failure{takes.together.refusal};
    return media;
}

}  // namespace publishing
