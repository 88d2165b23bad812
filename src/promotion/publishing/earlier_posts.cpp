#include "promotion/publishing/earlier_posts.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::vector<Record> posts_of_chat(Connection& db, const Json& task) {
    const std::string_view chat = base::text(task, "conversationId");
    std::vector<Record> posts;
    if (chat.empty()) return posts;
    for (const std::string& id : find_ids(db, Table::tasks, {.conversation = chat}))
        for (Record& post : find_records(db, Table::attachments, {.kind = "post", .task = id}))
            posts.push_back(std::move(post));
    return posts;
}

bool has_status(const Json& post, std::initializer_list<std::string_view> statuses) {
    return std::ranges::count(statuses, base::text(post, "status")) > 0;
}
bool is_out(const Json& post) {
    return has_status(post, {"sent", "sending"}) || base::flag(post, "mayBeOut");
}
bool is_unsent(const Json& post) {
    return has_status(post, {"draft", "approved", "failed"}) && !base::flag(post, "mayBeOut");
}

// Without a time of its own a post goes out as soon as it is approved.
bool is_for_same_time(const Json& one, const Json& other) {
    const auto has_time = [](const Json& post) {
        return base::member(post, "at") != base::member(post, "createdAt");
    };
    if (!has_time(one) && !has_time(other)) return true;
    return base::member(one, "at") == base::member(other, "at");
}

bool is_for_same_place(const Json& one, const Json& other) {
    return base::member(one, "channelId") == base::member(other, "channelId") &&
           base::text(one, "placement") == base::text(other, "placement") &&
           base::text(one, "to") == base::text(other, "to");
}

// Each answer may have brought its own copy of a photo into the library.
bool has_same_media(const Json& one, const Json& other) {
    return std::ranges::equal(base::texts(one, "media"), base::texts(other, "media"),
                              [](const std::string& file, const std::string& copy) {
                                  std::error_code error;
                                  const auto size = std::filesystem::file_size(file, error);
                                  return file == copy ||
                                         (!error && size == std::filesystem::file_size(copy, error));
                              });
}

bool says_same(const Json& one, const Json& other) {
    return base::text(one, "text") == base::text(other, "text") &&
           base::text(one, "title") == base::text(other, "title") &&
           base::text(one, "subject") == base::text(other, "subject");
}

bool is_same(const Json& one, const Json& other) {
    return is_for_same_place(one, other) && is_for_same_time(one, other) && says_same(one, other) &&
           has_same_media(one, other);
}

// Also one that has only moved to another time, which would go out at both.
bool is_version(const Json& one, const Json& other) {
    return is_for_same_place(one, other) && (is_for_same_time(one, other) || says_same(one, other));
}

void take_back(Connection& db, const Json& post, std::string_view writer) {
    Json changed = post;
    changed.update({{"status", "draft"}, {rewritten, true}});
    changed["error"] = fmt::format("{} has written this anew", writer);
    save_record(db, Table::attachments, changed);
}

}  // namespace

void settle_earlier_posts(Connection& db, const Json& task, std::vector<Json>& posts) {
    std::vector<Record> earlier = posts_of_chat(db, task);
    std::erase_if(earlier, [](const Record& post) { return !is_out(*post) && !is_unsent(*post); });
    std::erase_if(posts, [&](const Json& post) {
        const auto same =
            std::ranges::find_if(earlier, [&](const Record& known) { return is_same(*known, post); });
        if (same == earlier.end()) return false;
        earlier.erase(same);
        return true;
    });
    const Record agent = load_record(db, Table::agents, base::text(task, "agentId"));
    for (const Record& known : earlier) {
        const auto version =
            std::ranges::find_if(posts, [&](const Json& post) { return is_version(*known, post); });
        if (version == posts.end()) continue;
        if (is_unsent(*known)) {
            take_back(db, *known, agent ? base::text(*agent, "name") : "Tavrel");
        } else if (is_for_same_time(*known, *version)) {
            version->update({{"status", "draft"}, {rewritten, true}});
            (*version)["error"] = "An earlier version of this post is out already";
        }
    }
}

}  // namespace publishing
