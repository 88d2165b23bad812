#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "promotion/publishing/post_media.h"

// Limits of the networks, from networks.json. They apply to what is sent, to the agents' tools and to the
// page, which warns the user before they approve a post that would be refused.
namespace publishing {

struct Limits {
    // Allowed number of pictures and videos, and the message for any other number.
    struct MediaCount {
        std::size_t least = 0;
        std::size_t most = 4;
        std::size_t leastVideos = 0;
        std::size_t mostVideos = 4;
        bool videoAlone = false;  // a video is sent without the post's other media
        std::string refusal;
    };
    // Limits for photos. Photos that exceed them are adapted.
    struct Photo {
        std::uint64_t megabytes = 0;
        std::uint64_t megapixels = 0;
        double tallest = 0;  // height divided by width, in a feed
        double widest = 0;   // width divided by height, in a feed
    };
    struct TotalSize {
        std::uint64_t megabytes = 0;
        std::string refusal;
    };

    std::string name;              // "Instagram"
    std::size_t longest = 0;       // characters of the text; 0: no limit of its own
    std::size_t longestTitle = 0;  // characters of the title; 0: no limit of its own
    bool paid = false;             // paying users may write more
    std::size_t visible = 0;       // characters shown before "more"
    std::size_t hashtags = 0;      // maximum; 0 if there is no advice for this network
    std::string usual;             // recommended number of hashtags
    MediaCount feed;
    MediaCount story;
    Photo picture;
    std::uint64_t video = 0;  // megabytes; some accounts may send more
    TotalSize together;       // for all attachments of an email
};

const Limits* find_limits(std::string_view platform);
const Limits& limits_of(const Json& channel);  // no limits if the network is unknown

// Fail if the channel's network would refuse the post, with the reason.
void check_text_length(const Json& channel, const Json& post);
void check_media_count(const Json& channel, const Json& post, const std::vector<MediaItem>& media);

// Whether the network will show all of a post's pictures and videos.
bool shows_all_media(const Json& channel, const std::vector<MediaItem>& media);

// Returns a post's media exactly as they are sent: without the location where they were taken, and adapted to
// the network's limits. An approval applies to this content. Fails with the reason if they can't be sent.
std::vector<MediaItem> prepare_outgoing_media(const std::filesystem::path& profile, const Json& channel,
                                              const Json& post);

}  // namespace publishing
