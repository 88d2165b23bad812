#include "promotion/publishing/earlier_posts.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "base/ids.h"
#include "base/members.h"
#include "base/text.h"
#include "base/time.h"
#include "store/tasks.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* given = "given";
constexpr const char* similar = "similarTo";  // ids of other posts

std::string words_of(const Json& post) {
    return base::sha256_hex(
        base::write_json({base::text(post, "text"), base::text(post, "title"), base::text(post, "subject")}));
}

// Includes the tasks of teams that were started in the chat.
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

bool is_out(const Json& post) {
    const std::string_view status = base::text(post, "status");
    return status == "sent" || status == "sending" || base::flag(post, "mayBeOut");
}

// Whether the post has a planned time. Without one, it goes out as soon as it is approved.
bool has_time(const Json& post) {
    return base::member(post, "at") != base::member(post, "createdAt");
}

// Returns an earlier post's data as the answer gave it, since the user may have changed the post.
const Json& as_given(const Json& known) {
    const Json& first = base::member(known, given);
    return first.is_object() ? first : known;
}
bool is_for_same_time(const Json& known, const Json& post) {
    if (!has_time(post)) return !has_time(as_given(known));
    return base::member(known, "at") == post["at"] || base::member(as_given(known), "at") == post["at"];
}

// Whether the post was published more than half a day ago. With daily posts, today's is not a new version of
// yesterday's. If the outcome is unknown, the planned time counts. Also true for a time far in the future,
// which means that the computer's clock was ahead.
bool is_long_out(const Json& known) {
    constexpr std::int64_t half_a_day = 12 * 3600;
    const std::int64_t at = base::integer(known, "sentAt", base::integer(known, "at"));
    return is_out(known) && !base::is_text(known, "status", "sending") &&
           std::abs(base::now_seconds() - at) > half_a_day;
}

bool is_for_same_place(const Json& one, const Json& other) {
    return base::member(one, "channelId") == base::member(other, "channelId") &&
           base::text(one, "placement") == base::text(other, "placement") &&
           base::text(one, "to") == base::text(other, "to");
}

// Compares file sizes, because each answer may have added its own copy of a photo to the library.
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

// Returns the words of a post without hashtags and links, which are often the same in all posts.
std::set<std::string> own_words(const Json& post) {
    std::set<std::string> own;
    const std::string text = base::lower(base::text(post, "text"));
    for (std::string_view word : base::words(text)) {
        if (word.starts_with('#') || word.starts_with("http")) continue;
        std::string letters;
        while (!word.empty())
            if (const char32_t c = base::next_character(word); base::is_alphanumeric(c))
                base::append_character(letters, c);
        if (!letters.empty()) own.insert(std::move(letters));
    }
    return own;
}

// Whether most words are the same, as when a price or a day was corrected or a sentence left out.
bool says_nearly_same(const Json& one, const Json& other) {
    const std::set<std::string> mine = own_words(one);
    const std::set<std::string> theirs = own_words(other);
    if (mine.empty() && theirs.empty()) return has_same_media(one, other);
    const auto common =
        std::ranges::count_if(mine, [&](const std::string& word) { return theirs.contains(word); });
    return common > 0 && 5 * static_cast<std::size_t>(common) >= 4 * std::min(mine.size(), theirs.size());
}

// Whether the post repeats a known one. A published post without a planned time can be requested again.
bool is_same(const Json& known, const Json& post) {
    return is_for_same_place(known, post) && is_for_same_time(known, post) && says_same(known, post) &&
           has_same_media(known, post) && (has_time(post) || !is_out(known));
}

// Whether the post may be a new version of a known one, or the same at another time. Only the user knows.
bool is_similar(const Json& known, const Json& post) {
    return is_for_same_place(known, post) &&
           ((has_time(post) && is_for_same_time(known, post)) || says_nearly_same(known, post));
}

}  // namespace

void settle_earlier_posts(Connection& db, const Json& task, std::vector<Json>& posts) {
    for (Json& post : posts)
        post[given] = {{"at", post["at"]}, {"createdAt", post["createdAt"]}, {"words", words_of(post)}};
    std::vector<Record> earlier = posts_of_chat(db, task);
    std::erase_if(earlier, [](const Record& post) { return base::is_text(*post, "status", "rejected"); });
    // Repeated posts are removed from `earlier`, too: this answer contains them next to its other posts,
    // which are therefore not new versions of them.
    std::erase_if(posts, [&](const Json& post) {
        const auto same =
            std::ranges::find_if(earlier, [&](const Record& known) { return is_same(*known, post); });
        if (same == earlier.end()) return false;
        earlier.erase(same);
        return true;
    });
    // Scheduled runs write new posts each time, and nobody is there to ask.
    const bool may_wait = !base::member(task, "scheduleId").is_string();
    for (const Record& known : earlier) {
        if (is_long_out(*known)) continue;
        const bool is_decided = is_out(*known) || base::is_text(*known, "status", "approved");
        Json changed = *known;
        for (Json& post : posts) {
            if (!is_similar(*known, post)) continue;
            if (!is_decided) {
                changed[similar].push_back(post["id"]);
            } else if (may_wait) {
                post[similar].push_back(changed["id"]);
                post["status"] = "draft";
            }
        }
        if (changed != *known) save_record(db, Table::attachments, changed);
    }
}

Json similar_post(Connection& db, const Json& post) {
    for (const std::string& id : base::texts(post, similar)) {
        const Record other = load_record(db, Table::attachments, id);
        if (other && !base::is_text(*other, "status", "rejected"))
            return base::members(*other, {"id", "text", "at", "exact", "sentAt"});
    }
    return nullptr;
}

}  // namespace publishing
