#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "promotion/publishing/post_media.h"

// What each network takes stands in networks.json: for what is sent, for the tools of agents and for the
// page, which says before the person's yes what would be refused.
namespace publishing {

struct Limits {
    // How many pictures and videos, and what the person reads about any other number.
    struct Number {
        std::size_t least = 0;
        std::size_t most = 4;
        std::size_t leastVideos = 0;
        std::size_t mostVideos = 4;
        bool videoAlone = false;  // what else the post has is not sent
        std::string refusal;
    };
    // Photos that are larger, or of another shape, are made to fit.
    struct Photo {
        std::uint64_t megabytes = 0;
        std::uint64_t megapixels = 0;
        double tallest = 0;  // height by width, in a feed
        double widest = 0;   // width by height
    };
    struct Together {
        std::uint64_t megabytes = 0;
        std::string refusal;
    };

    std::string name;              // "Instagram"
    std::size_t longest = 0;       // characters of its text; 0: as long as posts can be
    std::size_t longestTitle = 0;  // the same
    bool paid = false;             // who pays the network may write more
    std::size_t visible = 0;       // characters before "more"
    std::size_t hashtags = 0;      // at most; 0: nobody has asked for advice about this network
    std::string usual;             // of them
    Number feed;
    Number story;
    Photo picture;
    std::uint64_t video = 0;  // megabytes; some accounts take more
    Together together;        // of a letter
};

const Limits* find_limits(std::string_view platform);
const Limits& limits_of(const Json& channel);  // none where its network is not known

// Fail with the reason for which the channel's network would refuse the post as it is.
void check_words(const Json& channel, const Json& post);
void check_number_of_media(const Json& channel, const Json& post, const std::vector<MediaItem>& media);

// Whether all of a post's pictures and videos will be seen.
bool shows_all(const Json& channel, const std::vector<MediaItem>& media);

// A post's pictures and videos exactly as they leave: without the place where they were taken, and made to
// fit the network. This is what an approval holds for. Fails with the reason why they can't leave.
std::vector<MediaItem> media_that_leaves(const std::filesystem::path& profile, const Json& channel,
                                         const Json& post);

}  // namespace publishing
