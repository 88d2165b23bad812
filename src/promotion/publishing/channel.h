#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// Where posts go: an account, a page, a mailbox … of one network. A channel is a settings row with its
// `name`, `platform`, `mode` ("auto": the posts of its agents wait for nobody), `dailyLimit`, `sendTime`,
// `projectId` and `credentials`, which nobody but the network ever sees.
namespace publishing {

inline constexpr std::string_view channel_prefix = "publish-channel:";

// What holds for all channels of a network, from its row in networks.json.
struct Platform {
    std::string keys;        // of its `credentials`, without which it can't be used
    std::string alwaysAsks;  // why its posts never go out without the person's word
    std::string tokens;      // the member of `credentials` with what the network has given last: "_x"
    bool hasStories = false;
    bool needsTitle = false;
    bool isMail = false;     // its posts need a recipient and a subject
    bool isAccount = false;  // its keys name an account that the person has connected
};
const Platform& platform_of(const Json& channel);  // one that posts can't go to has no keys

std::vector<store::Record> load_channels(store::Connection& db);
store::Record load_channel(store::Connection& db, std::string_view id);  // fails when there is none

std::optional<int> send_time(const Json& channel);  // minutes after midnight before which nothing goes out

// Reddit takes posts from the app only with a login of its API; else the person submits them.
bool can_post_to_reddit(const Json& credentials);
bool is_sent_by_hand(const Json& channel);
std::string_view subreddit(const Json& credentials LIFETIME_BOUND);  // without "r/"
std::string reddit_user_agent(const Json& credentials);

// Some networks hand out new tokens again and again. They belong to the keys that the person has entered, and
// change nothing else of a channel: whether two records are the same one, whatever their tokens.
bool is_same_channel(const Json& one, const Json& other);
const Json& current_tokens(const Json& channel LIFETIME_BOUND);  // null: none yet

std::string fingerprint_of_keys(const Json& channel);

// Keeps new tokens of a channel, given as it was read before the network was asked. Fails when other keys
// have been entered since. False: something else of it has changed.
bool save_tokens(store::Connection& db, const Json& channel, const Json& tokens);

// The project's channels on Facebook and Instagram, which tell how posts did.
std::vector<store::Record> social_channels(store::Connection& db, std::string_view project);

// Checks a channel as the page has it, with "saved" for each secret that it was not shown, and stores it.
// Gives it as the page may see it.
Json save_channel(store::Connection& db, Json channel);

void remove_channel(store::Connection& db, std::string_view id);  // and takes it from all agents

}  // namespace publishing
