#include "promotion/publishing/due.h"

#include <algorithm>

#include "promotion/clock.h"
#include "promotion/publishing/channel.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::int64_t day = 86'400;

std::int64_t planned(const Record& post) {
    return std::max<std::int64_t>(base::integer(*post, "at"), 0);
}

std::vector<Record> find_posts(Connection& db, std::string_view status) {
    return find_records(db, Table::attachments, {.kind = "post", .statuses = {status}});
}

std::int64_t minute_of_day(Connection& db, std::int64_t now) {
    const std::int64_t local = (now + std::int64_t{promotion::minutes_from_utc(db)} * 60) % day;
    return (local + day) % day / 60;
}

bool takes_posts(const Json& channel) {
    return base::flag(channel, "enabled") && (!base::is_text(channel, "platform", "reddit") ||
                                              can_post_to_reddit(base::member(channel, "credentials")));
}

bool is_of(const Record& post, const Json& channel) {
    return base::member(*post, "channelId") == base::member(channel, "id");
}

// How many more the channel takes now.
std::size_t room(const Json& channel, const std::vector<Record>& sent, std::int64_t now) {
    const auto count = std::ranges::count_if(sent, [&](const Record& post) {
        const std::int64_t at = base::integer(*post, "sentAt", -1);
        return at >= 0 && now - at < day && is_of(post, channel);
    });
    return static_cast<std::size_t>(std::max<std::int64_t>(base::integer(channel, "dailyLimit") - count, 0));
}

}  // namespace

std::vector<Due> find_due_posts(Connection& db, std::int64_t now) {
    std::vector<Record> approved = find_posts(db, "approved");
    std::erase_if(approved, [&](const Record& post) { return planned(post) > now; });
    if (approved.empty()) return {};  // as nearly always: the posts that went out stay closed
    std::ranges::stable_sort(approved, {}, planned);
    const std::vector<Record> sent = find_posts(db, "sent");
    const std::int64_t minute = minute_of_day(db, now);

    std::vector<Due> due;
    for (const Record& channel : load_channels(db)) {
        if (!takes_posts(*channel)) continue;
        const bool is_time = send_time(*channel).value_or(0) <= minute;
        std::size_t left = room(*channel, sent, now);
        for (const Record& post : approved) {
            if (left == 0) break;
            if (!is_of(post, *channel) || !(is_time || base::flag(*post, "exact"))) continue;
            due.push_back({channel, post});
            --left;
        }
    }
    return due;
}

}  // namespace publishing
