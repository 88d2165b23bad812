#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "store/profile.h"
#include "store/records.h"

// A post is a record of `attachments`: `channelId`, `text`, `media`, `at` … Its `status` goes from "draft",
// which waits for the person, over "approved" and "sending" to "sent" or "failed"; or it is "rejected".
namespace publishing {

// The page looks anew after this.
void tell_of_posts(const store::Profile& profile);

// At most 300: whatever waits or goes out soon, however old it is, and the newest others. Those that can
// still be changed tell in `mediaState` how their files are now, and in `similar` which other post they
// resemble.
Json newest_posts(store::Connection& db);

// Changes what is given: `text`, `title`, `subject`, `to`, `at`, `exact`, `status`, and with "draft" also
// `rewritten`: the person wants it otherwise. An approval holds for exactly the pictures and videos as they
// are now, and fails when `mediaState` tells that the person has seen others. "sent" is for what the person
// has sent or found there: `url`. Gives the post. `check` looks at it just before and may fail.
Json update_post(const store::Profile& profile, const Json& changes,
                 const std::function<void(const Json& post)>& check = {});

// Fails unless the file is one of the post's pictures and videos.
void check_media_of_post(store::Connection& db, std::string_view post, std::string_view path);

// For the phone: the channels, what goes out soonest and what went out last; and all that waits for the
// person.
Json overview_of_posts(store::Connection& db);
Json posts_to_approve(store::Connection& db);

}  // namespace publishing
