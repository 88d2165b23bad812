#include "promotion/publishing/due_posts.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "promotion/publishing/channel.h"
#include "promotion/publishing/sign_in.h"
#include "promotion/utc_offset.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::int64_t day = 86'400;

std::int64_t planned_time(const Record& post) {
    return std::max<std::int64_t>(base::integer(*post, "at"), 0);
}

// Cached data of a sent post. Sent posts never change, so each is opened only once.
struct SentPost {
    Json channel;
    std::int64_t at = -1;
};
struct SentPostCache {
    std::unordered_map<std::string, SentPost> posts;  // by id
};

std::vector<Record> load_uncached_posts(Connection& db, const SentPostCache& sent) {
    const store::RecordFilter posts{.id_prefix = "post-"};
    if (sent.posts.empty()) return find_records(db, Table::attachments, posts);
    std::vector<Record> unknown;
    for (const std::string& id : find_ids(db, Table::attachments, posts)) {
        if (sent.posts.contains(id)) continue;
        if (Record post = store::load_record(db, Table::attachments, id)) unknown.push_back(post);
    }
    return unknown;
}

std::int64_t minute_of_day(Connection& db, std::int64_t now) {
    const std::int64_t local = (now + std::int64_t{promotion::utc_offset_minutes(db)} * 60) % day;
    return (local + day) % day / 60;
}

bool accepts_posts(Connection& db, const Json& channel) {
    return base::flag(channel, "enabled") && !is_signed_out(db, channel) && !is_posted_manually(channel);
}

// Returns how many more posts the channel may send now.
std::size_t remaining_today(const Json& channel, const SentPostCache& sent, std::int64_t now) {
    const auto count = std::ranges::count_if(sent.posts, [&](const auto& known) {
        const SentPost& post = known.second;
        return post.at >= 0 && std::abs(now - post.at) < day && post.channel == base::member(channel, "id");
    });
    return static_cast<std::size_t>(std::max<std::int64_t>(base::integer(channel, "dailyLimit") - count, 0));
}

}  // namespace

std::vector<Record> unsent_posts(Connection& db) {
    SentPostCache& sent = db.cached<SentPostCache>();
    std::vector<Record> posts = load_uncached_posts(db, sent);
    std::erase_if(posts, [&](const Record& post) {
        const bool is_sent = base::text_equals(*post, "status", "sent");
        if (is_sent) {
            sent.posts[std::string{base::text(*post, "id")}] = {base::member(*post, "channelId"),
                                                                base::integer(*post, "sentAt", -1)};
        }
        return is_sent || !base::text_equals(*post, "kind", "post");
    });
    return posts;
}

std::vector<DuePost> find_due_posts(Connection& db, std::int64_t now) {
    std::vector<Record> approved = unsent_posts(db);
    std::erase_if(approved, [&](const Record& post) {
        return !base::text_equals(*post, "status", "approved") || planned_time(post) > now;
    });
    if (approved.empty()) return {};
    std::ranges::stable_sort(approved, {}, planned_time);
    const SentPostCache& sent = db.cached<SentPostCache>();
    const std::int64_t minute = minute_of_day(db, now);

    std::vector<DuePost> due;
    for (const Record& channel : load_channels(db)) {
        if (!accepts_posts(db, *channel)) continue;
        const bool is_time = send_time(*channel).value_or(0) <= minute;
        std::size_t remaining = remaining_today(*channel, sent, now);
        for (const Record& post : approved) {
            if (remaining == 0) break;
            if (base::member(*post, "channelId") != base::member(*channel, "id") ||
                !(is_time || base::flag(*post, "exact")))
                continue;
            due.push_back({channel, post});
            --remaining;
        }
    }
    return due;
}

}  // namespace publishing
