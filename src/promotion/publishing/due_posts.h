#pragma once

#include "store/records.h"

namespace publishing {

// Returns all posts that have not been sent, oldest first. Fast even with thousands of sent posts.
std::vector<store::Record> unsent_posts(store::Connection& db);

struct DuePost {
    store::Record channel;
    store::Record post;
};

// Returns the approved posts that are due, in the order in which they go out. Respects each channel's limit
// for 24 hours, and its earliest time of day unless the user has chosen the time themselves.
std::vector<DuePost> find_due_posts(store::Connection& db, std::int64_t now);

}  // namespace publishing
