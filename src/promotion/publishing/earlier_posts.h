#pragma once

#include <vector>

#include "store/records.h"

namespace publishing {

// An answer often gives posts again that an earlier one in its chat has given: one is corrected, the others
// are the same. Takes out of `posts` what is queued or out already. What has been written anew waits for the
// person with a word about it, so that two versions never go out together.
void settle_earlier_posts(store::Connection& db, const Json& task, std::vector<Json>& posts);

// A post that the person wants otherwise, or that there is another version of, is not approved with others.
inline constexpr const char* rewritten = "rewritten";

}  // namespace publishing
