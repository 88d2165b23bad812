#include "promotion/publishing/due.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "promotion/clock.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/sign_in.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::int64_t day = 86'400;

std::int64_t planned(const Record& post) {
    return std::max<std::int64_t>(base::integer(*post, "at"), 0);
}

// Cached data of a sent post. Sent posts never change, so each is opened only once.
struct Sent {
    Json channel;
    std::int64_t at = -1;
};
struct SentPosts {
    std::unordered_map<std::string, Sent> posts;  // by id
};

std::vector<Record> find_unknown(Connection& db, const SentPosts& sent) {
    const store::Choice posts{.id_prefix = "post-"};
    if (sent.posts.empty()) return find_records(db, Table::attachments, posts);
    std::vector<Record> unknown;
    for (const std::string& id : find_ids(db, Table::attachments, posts)) {
        if (sent.posts.contains(id)) continue;
        if (Record post = store::load_record(db, Table::attachments, id)) unknown.push_back(post);
    }
    return unknown;
}

std::int64_t minute_of_day(Connection& db, std::int64_t now) {
    const std::int64_t local = (now + std::int64_t{promotion::minutes_from_utc(db)} * 60) % day;
    return (local + day) % day / 60;
}

bool takes_posts(Connection& db, const Json& channel) {
    return base::flag(channel, "enabled") && !is_signed_out(db, channel) && !is_sent_by_hand(channel);
}

// Returns how many more posts the channel may send now.
std::size_t room(const Json& channel, const SentPosts& sent, std::int64_t now) {
    const auto count = std::ranges::count_if(sent.posts, [&](const auto& known) {
        const Sent& post = known.second;
        return post.at >= 0 && std::abs(now - post.at) < day && post.channel == base::member(channel, "id");
    });
    return static_cast<std::size_t>(std::max<std::int64_t>(base::integer(channel, "dailyLimit") - count, 0));
}

}  // namespace

std::vector<Record> unsent_posts(Connection& db) {
    SentPosts& sent = db.derived<SentPosts>();
    std::vector<Record> posts = find_unknown(db, sent);
    std::erase_if(posts, [&](const Record& post) {
        const bool is_sent = base::is_text(*post, "status", "sent");
        if (is_sent) {
            sent.posts[std::string{base::text(*post, "id")}] = {base::member(*post, "channelId"),
                                                                base::integer(*post, "sentAt", -1)};
        }
        return is_sent || !base::is_text(*post, "kind", "post");
    });
    return posts;
}

std::vector<Due> find_due_posts(Connection& db, std::int64_t now) {
    std::vector<Record> approved = unsent_posts(db);
    std::erase_if(approved, [&](const Record& post) {
        return !base::is_text(*post, "status", "approved") || planned(post) > now;
    });
    if (approved.empty()) return {};
    std::ranges::stable_sort(approved, {}, planned);
    const SentPosts& sent = db.derived<SentPosts>();
    const std::int64_t minute = minute_of_day(db, now);

    std::vector<Due> due;
    for (const Record& channel : load_channels(db)) {
        if (!takes_posts(db, *channel)) continue;
        const bool is_time = send_time(*channel).value_or(0) <= minute;
        std::size_t left = room(*channel, sent, now);
        for (const Record& post : approved) {
            if (left == 0) break;
            if (base::member(*post, "channelId") != base::member(*channel, "id") ||
                !(is_time || base::flag(*post, "exact")))
                continue;
            due.push_back({channel, post});
            --left;
        }
    }
    return due;
}

}  // namespace publishing
