#include "promotion/publishing/channel.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/numbers.h"
#include "base/text.h"
#include "publishing_texts.h"

namespace publishing {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Platform, keys, alwaysAsks, tokens, hasStories, needsTitle,
                                                isMail, isAccount)

namespace {

using store::Connection;
using store::Record;
using store::Table;

Json without_tokens(const Json& channel) {
    Json settings = channel;
    settings.erase("signedOut");
    const std::string& tokens = platform_of(channel).tokens;
    if (!tokens.empty() && base::member(settings, "credentials").is_object())
        settings["credentials"].erase(tokens);
    return settings;
}

}  // namespace

const Platform& platform_of(const Json& channel) {
    static const auto rows = Json::parse(texts::networks).get<std::map<std::string, Platform, std::less<>>>();
    static const Platform none;
    const auto row = rows.find(base::text(channel, "platform"));
    return row == rows.end() ? none : row->second;
}

std::vector<Record> load_channels(Connection& db) {
    return find_records(db, Table::settings, {.kind = "publish-channel"});
}

Record load_channel(Connection& db, std::string_view id) {
    Record channel = load_record_strict(db, Table::settings, id);
    if (!channel || !base::text_equals(*channel, "kind", "publish-channel"))
        throw Failure{"Channel not found"};
    return channel;
}

// Migration: channels of earlier versions may contain "7:5".
std::optional<int> send_time(const Json& channel) {
    const std::string_view time = base::text(channel, "sendTime");
    const std::size_t colon = time.find(':');
    if (colon == std::string_view::npos) return std::nullopt;
    const auto hour = base::parse_number<int>(time.substr(0, colon));
    const auto minute = base::parse_number<int>(time.substr(colon + 1));
    if (!hour || !minute || *hour < 0 || *hour > 23 || *minute < 0 || *minute > 59) return std::nullopt;
    return *hour * 60 + *minute;
}

bool can_post_to_reddit(const Json& credentials) {
    return std::ranges::all_of(
        std::initializer_list<const char*>{"clientId", "clientSecret", "username", "password"},
        [&](const char* key) { return !base::trim(base::text(credentials, key)).empty(); });
}

bool is_posted_manually(const Json& channel) {
    return base::text_equals(channel, "platform", "reddit") &&
           !can_post_to_reddit(base::member(channel, "credentials"));
}

std::string_view subreddit(const Json& credentials) {
    std::string_view name = base::text(credentials, "subreddit");
    while (name.starts_with("r/"))
        name.remove_prefix(2);
    return name;
}

std::string reddit_user_agent(const Json& credentials) {
    return fmt::format("windows:tavrel:0.2.98 (by /u/{})", base::text(credentials, "username"));
}

bool is_same_channel(const Json& one, const Json& other) {
    return without_tokens(one) == without_tokens(other);
}

const Json& current_tokens(const Json& channel) {
    return base::member(base::member(channel, "credentials"), platform_of(channel).tokens);
}

std::string fingerprint_of_keys(const Json& channel) {
    Json values = Json::array();
    for (const std::string_view key : base::words(platform_of(channel).keys))
        values.push_back(base::member(base::member(channel, "credentials"), key));
    return base::sha256_hex(base::serialize_json(values));
}

bool save_tokens(Connection& db, const Json& channel, const Json& tokens) {
    const auto id = base::optional_text(channel, "id");
    if (!id) throw Failure{"Channel not found"};
    const Record stored = load_record_strict(db, Table::settings, *id);
    if (!stored) throw Failure{"Channel no longer exists"};
    const std::string& tokens_member = platform_of(channel).tokens;
    if (tokens_member.empty() || base::member(*stored, "platform") != channel["platform"] ||
        fingerprint_of_keys(*stored) != fingerprint_of_keys(channel))
        throw Failure{base::text_equals(channel, "platform", "x")
                          ? "X authorization changed; try again with the current connection"
                          : "TikTok authorization changed; try again with the current connection"};
    Json changed = *stored;
    changed["credentials"][tokens_member] = tokens;
    save_record(db, Table::settings, changed);
    return is_same_channel(*stored, channel);
}

std::vector<Record> channels_with_statistics(Connection& db, std::string_view project) {
    std::vector<Record> channels = load_channels(db);
    std::erase_if(channels, [&](const Record& channel) {
        return !base::flag(*channel, "enabled") || !base::text_equals(*channel, "projectId", project) ||
               !platform_of(*channel).hasStories;
    });
    return channels;
}

void remove_channel(Connection& db, std::string_view id) {
    if (!id.starts_with(channel_prefix)) throw Failure{"Invalid channel"};
    store::Savepoint savepoint{db, "remove_channel"};
    force_delete_record(db, Table::settings, id);
    for (const Record& agent : load_records(db, Table::agents)) {
        const Json& assigned = base::array(*agent, "publishChannels");
        Json remaining = Json::array();
        for (const Json& channel : assigned)
            if (channel != id) remaining.push_back(channel);
        if (remaining.size() == assigned.size()) continue;
        Json changed = *agent;
        changed["publishChannels"] = std::move(remaining);
        save_record(db, Table::agents, changed);
    }
    savepoint.release();
}

}  // namespace publishing
