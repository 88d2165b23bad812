#include <algorithm>

#include "base/members.h"
#include "base/text.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/duplicate_posts.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/sign_in.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_listed = 30;

std::vector<Record> find_posts(Connection& db, std::vector<std::string_view> statuses) {
    return find_records(db, Table::attachments, {.kind = "post", .statuses = std::move(statuses)});
}

std::int64_t planned_time(const Record& post) {
    return std::max<std::int64_t>(base::integer(*post, "at"), 0);
}

std::int64_t completion_time(const Record& post) {
    const std::int64_t sent = base::integer(*post, "sentAt", -1);
    return sent >= 0 ? sent : planned_time(post);
}

const Json& channel_of(const std::vector<Record>& channels, const Json& post) {
    static const Json none;
    const auto found = std::ranges::find_if(channels, [&](const Record& channel) {
        return base::member(*channel, "id") == base::member(post, "channelId");
    });
    return found == channels.end() ? none : **found;
}

Json summaries(const std::vector<Record>& channels, const std::vector<Record>& posts) {
    Json list = Json::array();
    for (const Record& post : posts) {
        if (list.size() == max_listed) break;
        Json summary = base::members(
            *post, {"id", "agentId", "channelId", "status", "at", "exact", "sentAt", "media", "url"});
        summary.update({{"text", ""}, {"error", nullptr}});
        const Json& channel = channel_of(channels, *post);
        summary["channel"] = base::member(channel, "name");
        summary["platform"] = base::member(channel, "platform");
        for (const auto& [member, max_length] : {std::pair{"text", 1200}, std::pair{"error", 200}}) {
            const auto text = base::optional_text(*post, member);
            if (text) summary[member] = base::first_characters(*text, static_cast<std::size_t>(max_length));
        }
        list.push_back(std::move(summary));
    }
    return list;
}

}  // namespace

Json posts_overview(Connection& db) {
    const std::vector<Record> channels = load_channels(db);
    std::vector<Record> scheduled = find_posts(db, {"approved", "sending"});
    std::ranges::stable_sort(scheduled, {}, planned_time);
    std::vector<Record> done = find_posts(db, {"rejected", "failed", "sent"});
    std::ranges::stable_sort(done, std::ranges::greater{}, completion_time);
    Json channel_list = Json::array();
    for (const Record& channel : channels) {
        channel_list.push_back(
            base::members(*channel, {"id", "name", "platform", "enabled", "mode", "sendTime", "dailyLimit"}));
        channel_list.back()["signedOut"] = is_signed_out(db, *channel);
        channel_list.back()["byHand"] = is_posted_manually(*channel);
    }
    return {{"channels", channel_list},
            {"scheduled", summaries(channels, scheduled)},
            {"done", summaries(channels, done)}};
}

Json posts_to_approve(Connection& db) {
    const std::vector<Record> channels = load_channels(db);
    std::vector<Record> drafts = find_posts(db, {"draft"});
    std::ranges::stable_sort(drafts, {}, planned_time);
    Json list = Json::array();
    for (const Record& draft : drafts) {
        list.push_back(*draft);
        list.back()["channel"] = base::text(channel_of(channels, *draft), "name");
        list.back()["similar"] = similar_post(db, *draft);
    }
    return list;
}

}  // namespace publishing
