#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "store/profile.h"
#include "store/records.h"

// A post is a record in `attachments` with `channelId`, `text`, `media`, `at` and others. Its `status` is
// "draft" while it waits for the user, then "approved", "sending" and "sent" or "failed"; or "rejected".
namespace publishing {

// Makes the page reload the posts.
void notify_posts_changed(const store::Profile& profile);

// Returns at most 300 posts, newest first. If there are more, those that are neither sent nor rejected take
// precedence, however old they are. For posts that can still be changed, `mediaState` identifies the current
// state of their files, and `similar` is another post that they resemble.
Json newest_posts(store::Connection& db);

// Changes the given members: `text`, `title`, `subject`, `to`, `at`, `exact`, `status`, and with "draft" also
// `rewritten`: the user wants another version. An approval applies to exactly the current pictures and
// videos, and fails if `mediaState` shows that the user saw others. "sent" is for posts that the user has
// submitted or found online, at `url`. Returns the post. `check` gets it just before the change and may fail.
Json update_post(const store::Profile& profile, const Json& changes,
                 const std::function<void(const Json& post)>& check = {});

// Fails unless the file is one of the post's pictures and videos.
void check_post_media(store::Connection& db, std::string_view post, std::string_view path);

// For the phone: the channels, the next posts and the latest ones; and all posts that wait for approval.
Json posts_overview(store::Connection& db);
Json posts_to_approve(store::Connection& db);

}  // namespace publishing
