#include "promotion/publishing/posts.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/duplicate_posts.h"
#include "promotion/publishing/limits.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_text_length = 5000;
constexpr std::size_t max_line_length = 300;

Record load_post(Connection& db, std::string_view id) {
    Record post = load_record_strict(db, Table::attachments, id);
    if (!post || !base::text_equals(*post, "kind", "post")) throw Failure{"Post not found"};
    return post;
}

constexpr const char* media_changed = "The pictures of this post have changed meanwhile; look at it again";

// Returns a text that changes whenever one of the files does.
std::string files_state(const std::vector<std::string>& files) {
    std::string state;
    for (const std::string& file : files) {
        struct stat found {};
        if (::stat(file.c_str(), &found) != 0) continue;
        state += fmt::format("{}:{}:{}.{} ", found.st_ino, found.st_size, found.st_mtim.tv_sec,
                             found.st_mtim.tv_nsec);
    }
    return state;
}

// The size of a missing file is 0.
std::vector<std::uintmax_t> sizes_of(const std::vector<std::string>& files) {
    std::vector<std::uintmax_t> sizes;
    for (const std::string& file : files) {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(file, error);
        sizes.push_back(error ? 0 : size);
    }
    return sizes;
}

bool is_editable(const Json& post) {
    constexpr std::string_view editable_states[] = {"draft", "approved", "rejected", "failed"};
    return std::ranges::count(editable_states, base::text(post, "status")) > 0;
}

bool is_unfinished(const Record& post) {
    return !base::text_equals(*post, "status", "sent") && !base::text_equals(*post, "status", "rejected");
}

Record load_editable_post(Connection& db, std::string_view id) {
    Record post = load_post(db, id);
    if (!is_editable(*post)) throw Failure{"This post was already published"};
    return post;
}

// Returns the post and its channel, which is JSON null if it was deleted.
std::pair<Record, Record> load_with_channel(Connection& db, std::string_view id) {
    Record post = load_editable_post(db, id);
    Record channel = load_record(db, Table::settings, base::text(*post, "channelId"));
    return {std::move(post), channel ? std::move(channel) : std::make_shared<const Json>()};
}

void change_texts(Json& post, const Json& changes) {
    for (const auto& [member, limit] :
         {std::pair{"text", max_text_length}, std::pair{"title", max_line_length},
          std::pair{"subject", max_line_length}, std::pair{"to", max_line_length}}) {
        if (const auto text = base::optional_text(changes, member))
            post[member] = base::first_characters(*text, limit);
    }
}

void change_time(Json& post, const Json& changes) {
    const Json& at = base::member(changes, "at");
    if (at.is_number_integer() && at >= 0 && at != base::member(post, "at")) {
        post["at"] = at;
        if (base::text(post, "error").starts_with("This post was planned for")) post["error"] = nullptr;
    }
    const Json& exact = base::member(changes, "exact");
    if (exact.is_boolean()) post["exact"] = exact;
}

// Only the user knows whether they have submitted a post to Reddit, and whether an interrupted one is online.
void mark_as_sent(Connection& db, Json& post, const Json& changes) {
    const Record channel = load_record(db, Table::settings, base::text(post, "channelId"));
    const bool is_reddit = channel && base::text_equals(*channel, "platform", "reddit");
    if (!is_reddit && !base::flag(post, "mayBeOut")) throw Failure{"Invalid post status"};
    post["sentAt"] = base::now_seconds();
    const std::string_view url = base::text(changes, "url");
    if (url.starts_with("https://")) post["url"] = url;
}

void change_status(Connection& db, Json& post, const Json& changes) {
    const auto status = base::optional_text(changes, "status");
    if (!status) return;
    if (*status == "sent")
        mark_as_sent(db, post, changes);
    else if (*status != "draft" && *status != "rejected" && *status != "approved")
        throw Failure{"Invalid post status"};
    post["status"] = *status;
    post["error"] = nullptr;
    post.erase("mayBeOut");
    if (*status == "draft" && base::flag(changes, "rewritten"))
        post["error"] = "You asked for another version of this post";
}

}  // namespace

void notify_posts_changed(const store::Profile& profile) {
    profile.events("quarn:task-progress", {{"status", "posts-updated"}});
}

Json newest_posts(Connection& db) {
    constexpr std::size_t limit = 300;
    std::vector<Record> posts = find_records(db, Table::attachments, {.kind = "post"});
    const auto created = [](const Record& post) {
        return std::max<std::int64_t>(base::integer(*post, "createdAt"), 0);
    };
    std::ranges::stable_sort(posts, std::ranges::greater{}, created);
    if (posts.size() > limit) {
        std::ranges::stable_partition(posts, is_unfinished);
        posts.resize(limit);
        std::ranges::stable_sort(posts, std::ranges::greater{}, created);
    }
    Json list = Json::array();
    for (const Record& post : posts) {
        list.push_back(*post);
        if (!is_editable(*post)) continue;
        list.back()["similar"] = similar_post(db, *post);
        const std::vector<std::string> media = base::texts(*post, "media");
        if (media.empty()) continue;
        list.back()["mediaState"] = files_state(media);
        list.back()["mediaBytes"] = sizes_of(media);
    }
    return list;
}

Json update_post(const store::Profile& profile, const Json& changes,
                 const std::function<void(const Json& post)>& check) {
    const std::string_view id = base::text(changes, "id");
    Json media;
    std::optional<MediaDigest> approved;
    if (base::text_equals(changes, "status", "approved")) {
        const auto [post, channel] = load_with_channel(*profile.workspace.lock(), id);
        media = base::member(*post, "media");
        // Reading the files takes time, so the workspace isn't locked meanwhile.
        approved = digest_media(prepare_outgoing_media(profile.folder, *channel, *post));
        const auto seen_state = base::optional_text(changes, "mediaState");
        if (seen_state && *seen_state != files_state(base::texts(*post, "media")))
            throw Failure{media_changed};
    }
    Json post;
    {
        const auto db = profile.workspace.lock();
        post = *load_editable_post(*db, id);
        if (check) check(post);
        if (approved) {
            if (base::member(post, "media") != media) throw Failure{media_changed};
            post["mediaDigest"] = approved->digest;
            post["mediaSizes"] = approved->sizes;
        }
        change_texts(post, changes);
        change_time(post, changes);
        change_status(*db, post, changes);
        if (approved) check_text_length(*load_with_channel(*db, id).second, post);
        save_record(*db, Table::attachments, post);
    }
    notify_posts_changed(profile);
    return post;
}

void check_post_media(Connection& db, std::string_view post, std::string_view path) {
    const std::vector<std::string> media = base::texts(*load_post(db, post), "media");
    if (std::ranges::count(media, path) == 0) throw Failure{"This file does not belong to the post"};
    media_type(path);
}

}  // namespace publishing
