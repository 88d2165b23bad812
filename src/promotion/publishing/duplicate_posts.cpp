#include "promotion/publishing/duplicate_posts.h"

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

constexpr const char* original_member = "given";
constexpr const char* similar_member = "similarTo";  // ids of other posts

std::string text_digest(const Json& post) {
    return base::sha256_hex(base::serialize_json(
        {base::text(post, "text"), base::text(post, "title"), base::text(post, "subject")}));
}

// Includes the tasks of teams that were started in the chat.
std::vector<std::string> tasks_of_chat(Connection& db, std::string_view chat) {
    std::vector<std::string> tasks = find_ids(db, Table::tasks, {.conversation = chat});
    for (const Record& team : find_records(db, Table::settings, {.kind = "team-run"})) {
        if (!base::text_equals(*team, "originConversation", chat)) continue;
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

bool is_sent_or_sending(const Json& post) {
    const std::string_view status = base::text(post, "status");
    return status == "sent" || status == "sending" || base::flag(post, "mayBeOut");
}

// Whether the post has a planned time. Without one, it goes out as soon as it is approved.
bool is_scheduled(const Json& post) {
    return base::member(post, "at") != base::member(post, "createdAt");
}

// Returns an earlier post's data as the answer gave it, since the user may have changed the post.
const Json& original_data(const Json& known) {
    const Json& first = base::member(known, original_member);
    return first.is_object() ? first : known;
}
bool is_for_same_time(const Json& known, const Json& post) {
    if (!is_scheduled(post)) return !is_scheduled(original_data(known));
    return base::member(known, "at") == post["at"] || base::member(original_data(known), "at") == post["at"];
}

// Whether the post was published more than half a day ago. With daily posts, today's is not a new version of
// yesterday's. If the outcome is unknown, the planned time counts. Also true for a time far in the future,
// which means that the computer's clock was ahead.
bool was_published_long_ago(const Json& known) {
    constexpr std::int64_t half_a_day = 12 * 3600;
    const std::int64_t at = base::integer(known, "sentAt", base::integer(known, "at"));
    return is_sent_or_sending(known) && !base::text_equals(known, "status", "sending") &&
           std::abs(base::now_seconds() - at) > half_a_day;
}

bool has_same_target(const Json& one, const Json& other) {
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

bool has_same_text(const Json& known, const Json& post) {
    return text_digest(known) == text_digest(post) ||
           base::member(base::member(known, original_member), "words") == text_digest(post);
}

// Returns the words of a post without hashtags and links, which are often the same in all posts.
std::set<std::string> distinctive_words(const Json& post) {
    std::set<std::string> words;
    const std::string text = base::lower(base::text(post, "text"));
    for (std::string_view word : base::words(text)) {
        if (word.starts_with('#') || word.starts_with("http")) continue;
        std::string letters;
        while (!word.empty())
            if (const char32_t c = base::next_character(word); base::is_alphanumeric(c))
                base::append_character(letters, c);
        if (!letters.empty()) words.insert(std::move(letters));
    }
    return words;
}

// Whether most words are the same, as when a price or a day was corrected or a sentence left out.
bool has_similar_text(const Json& one, const Json& other) {
    const std::set<std::string> one_words = distinctive_words(one);
    const std::set<std::string> other_words = distinctive_words(other);
    if (one_words.empty() && other_words.empty()) return has_same_media(one, other);
    const auto common =
        std::ranges::count_if(one_words, [&](const std::string& word) { return other_words.contains(word); });
    return common > 0 &&
           5 * static_cast<std::size_t>(common) >= 4 * std::min(one_words.size(), other_words.size());
}

// Whether the post repeats a known one. A published post without a planned time can be requested again.
bool is_repetition(const Json& known, const Json& post) {
    return has_same_target(known, post) && is_for_same_time(known, post) && has_same_text(known, post) &&
           has_same_media(known, post) && (is_scheduled(post) || !is_sent_or_sending(known));
}

// Whether the post may be a new version of a known one, or the same at another time. Only the user knows.
bool is_similar(const Json& known, const Json& post) {
    return has_same_target(known, post) &&
           ((is_scheduled(post) && is_for_same_time(known, post)) || has_similar_text(known, post));
}

}  // namespace

void deduplicate_posts(Connection& db, const Json& task, std::vector<Json>& posts) {
    for (Json& post : posts)
        post[original_member] = {
            {"at", post["at"]}, {"createdAt", post["createdAt"]}, {"words", text_digest(post)}};
    std::vector<Record> earlier = posts_of_chat(db, task);
    std::erase_if(earlier, [](const Record& post) { return base::text_equals(*post, "status", "rejected"); });
    // Repeated posts are removed from `earlier`, too: this answer contains them next to its other posts,
    // which are therefore not new versions of them.
    std::erase_if(posts, [&](const Json& post) {
        const auto same =
            std::ranges::find_if(earlier, [&](const Record& known) { return is_repetition(*known, post); });
        if (same == earlier.end()) return false;
        earlier.erase(same);
        return true;
    });
    // Scheduled runs write new posts each time, and nobody is there to ask.
    const bool can_ask_user = !base::member(task, "scheduleId").is_string();
    for (const Record& known : earlier) {
        if (was_published_long_ago(*known)) continue;
        const bool is_decided = is_sent_or_sending(*known) || base::text_equals(*known, "status", "approved");
        Json changed = *known;
        for (Json& post : posts) {
            if (!is_similar(*known, post)) continue;
            if (!is_decided) {
                changed[similar_member].push_back(post["id"]);
            } else if (can_ask_user) {
                post[similar_member].push_back(changed["id"]);
                post["status"] = "draft";
            }
        }
        if (changed != *known) save_record(db, Table::attachments, changed);
    }
}

Json similar_post(Connection& db, const Json& post) {
    for (const std::string& id : base::texts(post, similar_member)) {
        const Record other = load_record(db, Table::attachments, id);
        if (other && !base::text_equals(*other, "status", "rejected"))
            return base::members(*other, {"id", "text", "at", "exact", "sentAt"});
    }
    return nullptr;
}

}  // namespace publishing
