#pragma once

#include <vector>

#include "store/records.h"

namespace publishing {

// Compares new posts with earlier ones of the same chat, because answers often repeat posts and correct only
// one of them. Removes from `posts` what is already queued or published. If a post resembles another, only
// the user knows whether it is a new version or an additional post. An approved post stays as it is, and the
// other one waits for the user, so that two versions never go out without approval.
void deduplicate_posts(store::Connection& db, const Json& task, std::vector<Json>& posts);

// Returns the first post that this one resembles and that the user hasn't rejected, null if there is none.
Json similar_post(store::Connection& db, const Json& post);

}  // namespace publishing
