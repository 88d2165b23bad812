#include "promotion/publishing/earlier_posts.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <set>

#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/tasks.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* given = "given";

std::string words_of(const Json& post) {
    return base::sha256_hex(
        base::write_json({base::text(post, "text"), base::text(post, "title"), base::text(post, "subject")}));
}

// Also those of the teams that were asked for there.
std::vector<std::string> tasks_of_chat(Connection& db, std::string_view chat) {
    std::vector<std::string> tasks = find_ids(db, Table::tasks, {.conversation = chat});
    for (const Record& team : find_records(db, Table::settings, {.kind = "team-run"})) {
        if (!base::is_text(*team, "originConversation", chat)) continue;
        const std::vector<std::string> members = base::texts(*team, "taskIds");
        tasks.insert(tasks.end(), members.begin(), members.end());
    }
    return tasks;
}

std::vector<Record> posts_of_chat(Connection& db, const Json& task) {
    const Json& chat = store::chat_of(task);
    std::vector<Record> posts;
    if (!chat.is_string() || chat == "") return posts;
    for (const std::string& id : tasks_of_chat(db, chat.get_ref<const std::string&>()))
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
bool has_time(const Json& post) {
    return base::member(post, "at") != base::member(post, "createdAt");
}

// The person may have moved or changed an earlier post: what counts is how the answer gave it, too.
const Json& as_given(const Json& known) {
    const Json& first = base::member(known, given);
    return first.is_object() ? first : known;
}
bool is_for_same_time(const Json& known, const Json& post) {
    if (!has_time(post)) return !has_time(as_given(known));
    return base::member(known, "at") == post["at"] || base::member(as_given(known), "at") == post["at"];
}

// Of what is posted every day, today's is no other version of yesterday's.
bool is_of_another_day(const Json& known) {
    constexpr std::int64_t half_a_day = 12 * 3600;
    const std::int64_t now = base::now_seconds();
    return is_out(known) && !has_time(as_given(known)) &&
           base::integer(known, "sentAt", now) < now - half_a_day;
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

bool says_same(const Json& known, const Json& post) {
    return words_of(known) == words_of(post) ||
           base::member(base::member(known, given), "words") == words_of(post);
}

// Another version keeps most of the words; another post has its own.
bool is_alike(const Json& one, const Json& other) {
    const auto words = [](const Json& post) {
        const std::vector<std::string_view> all = base::words(base::text(post, "text"));
        return std::set<std::string_view>{all.begin(), all.end()};
    };
    const auto mine = words(one);
    const auto theirs = words(other);
    const auto common =
        std::ranges::count_if(mine, [&](std::string_view word) { return theirs.contains(word); });
    return common > 0 && 2 * static_cast<std::size_t>(common) >= std::min(mine.size(), theirs.size());
}

// Whoever wants a post once more, now that it is out, gets it.
bool is_same(const Json& known, const Json& post) {
    return is_for_same_place(known, post) && is_for_same_time(known, post) && says_same(known, post) &&
           has_same_media(known, post) && (has_time(post) || !is_out(known));
}

// Also one that has only moved to another time, which would go out at both.
bool is_version(const Json& known, const Json& post) {
    if (!is_for_same_place(known, post)) return false;
    if (says_same(known, post) && has_same_media(known, post)) return true;
    return is_for_same_time(known, post) && (has_time(post) || is_alike(known, post));
}

void take_back(Connection& db, const Json& post, std::string_view writer) {
    Json changed = post;
    changed.update({{"status", "draft"}, {rewritten, true}});
    changed["error"] = fmt::format("{} has written this anew", writer);
    save_record(db, Table::attachments, changed);
}

}  // namespace

void settle_earlier_posts(Connection& db, const Json& task, std::vector<Json>& posts) {
    for (Json& post : posts)
        post[given] = {{"at", post["at"]}, {"createdAt", post["createdAt"]}, {"words", words_of(post)}};
    std::vector<Record> earlier = posts_of_chat(db, task);
    std::erase_if(earlier, [](const Record& post) {
        return (!is_out(*post) && !is_unsent(*post)) || is_of_another_day(*post);
    });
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
