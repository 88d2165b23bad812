#pragma once

#include <vector>

#include "store/records.h"

namespace publishing {

// An answer often gives posts again that an earlier one in its chat has given: one is corrected, the others
// are the same. Takes out of `posts` what is queued or out already. Whether a post that resembles another is
// its new version or one more only the person knows: what they have approved stays as it is, and of the two
// the one that nobody has approved waits for them, so that two versions never go out together unasked.
void settle_earlier_posts(store::Connection& db, const Json& task, std::vector<Json>& posts);

// Of those that a post resembles and that the person hasn't taken back, the first; null when there is none.
Json similar_post(store::Connection& db, const Json& post);

}  // namespace publishing
