#pragma once

#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "promotion/publishing/post_media.h"
#include "store/profile.h"

namespace publishing {

// An approved post that is being sent.
struct Posting {
    store::Profile& profile;
    const Json& channel;  // its record when sending began
    const Json& post;
    const std::vector<MediaItem>& media;
    std::stop_token stop;  // requested when the app ends

    const Json& credentials() const { return base::member(channel, "credentials"); }
    std::string text() const { return std::string{base::text(post, "text")}; }
};

// Functions of a network. Each fails with a message that tells the reason.
struct Network {
    std::string_view platform;  // `platform` of its channels

    // Publishes the post at most once and returns its address. If the post may be published despite a
    // failure, the failure has the kind `may_be_published` (api_calls.h).
    std::string (*post)(const Posting& posting);
    std::string (*post_story)(const Posting& posting) = nullptr;  // null if there are no stories

    // Signs in without publishing anything and returns the account's name.
    std::string (*check)(store::Profile& profile, const Json& channel, const std::stop_token& stop) = nullptr;

    // Returns statistics of the channel's latest posts: {channel, platform, items, notice}. Null if the
    // network provides none.
    Json (*read_statistics)(const Json& channel) = nullptr;
};

}  // namespace publishing
