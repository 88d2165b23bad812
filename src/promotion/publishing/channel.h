#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// A channel is where posts go: an account, a page or a mailbox of one network. It is a settings row with
// `name`, `platform`, `mode` ("auto": posts of its agents need no approval), `dailyLimit`, `sendTime`,
// `projectId` and `credentials`, which only the network ever gets.
namespace publishing {

inline constexpr std::string_view channel_prefix = "publish-channel:";

// Properties that all channels of a network share, from networks.json.
struct Platform {
    std::string keys;        // names of the required `credentials`
    std::string alwaysAsks;  // why its posts always need approval; empty: they don't
    std::string tokens;      // member of `credentials` with the latest tokens: "_x"
    bool hasStories = false;
    bool needsTitle = false;
    bool isMail = false;     // posts need a recipient and a subject
    bool isAccount = false;  // `credentials` refer to a connected account
};
const Platform& platform_of(const Json& channel);  // without `keys` if posts can't go there

std::vector<store::Record> load_channels(store::Connection& db);
store::Record load_channel(store::Connection& db, std::string_view id);  // fails if there is none

std::optional<int> send_time(const Json& channel);  // earliest time for posts, in minutes after midnight

// Whether the app can post to Reddit, which requires an API login. Otherwise the user submits the posts.
bool can_post_to_reddit(const Json& credentials);
bool is_posted_manually(const Json& channel);
std::string_view subreddit(const Json& credentials LIFETIME_BOUND);  // without "r/"
std::string reddit_user_agent(const Json& credentials);

// Whether two records of a channel have the same settings. Ignores the sign-in state, since some networks
// keep issuing new tokens for the keys that the user has entered.
bool is_same_channel(const Json& one, const Json& other);
const Json& current_tokens(const Json& channel LIFETIME_BOUND);  // null if there are none yet

std::string fingerprint_of_keys(const Json& channel);

// Saves new tokens of a channel, given as it was before the request to the network. Fails if its keys have
// changed since. Returns false if another setting has changed.
bool save_tokens(store::Connection& db, const Json& channel, const Json& tokens);

// Returns the project's enabled channels on Facebook and Instagram, which provide statistics.
std::vector<store::Record> channels_with_statistics(store::Connection& db, std::string_view project);

// Validates and saves a channel from the page, which sends "saved" for each secret that it wasn't shown.
// Returns the channel as the page may see it.
Json save_channel(store::Connection& db, Json channel);

void remove_channel(store::Connection& db, std::string_view id);  // also from all agents

}  // namespace publishing
