#pragma once

#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "promotion/publishing/post_media.h"
#include "store/profile.h"

namespace publishing {

// One approved post on its way.
struct Posting {
    store::Profile& profile;
    const Json& channel;  // its record, as it was approved
    const Json& post;
    const std::vector<MediaItem>& media;
    std::stop_token stop;  // the app ends

    const Json& credentials() const { return base::member(channel, "credentials"); }
    std::string text() const { return std::string{base::text(post, "text")}; }
};

// What a network can do. Each fails with the sentence that says why it couldn't.
struct Network {
    std::string_view platform;  // the channels' `platform`

    // Publishes once, whatever happens, and gives the post's address. A post that may be out though it failed
    // has a failure of that kind (reply.h).
    std::string (*post)(const Posting& posting);
    std::string (*post_story)(const Posting& posting) = nullptr;  // where there are stories

    // Signs in, publishes nothing, and gives the account's name.
    std::string (*check)(store::Profile& profile, const Json& channel, const std::stop_token& stop) = nullptr;

    // How the channel's latest posts did: {channel, platform, items, notice}. Where the network tells it.
    Json (*results)(const Json& channel) = nullptr;
};

}  // namespace publishing
