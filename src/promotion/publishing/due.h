#pragma once

#include "store/records.h"

namespace publishing {

// All posts but those that went out, oldest first. Costs little beside thousands of those.
std::vector<store::Record> unsent_posts(store::Connection& db);

struct Due {
    store::Record channel;
    store::Record post;
};

// The approved posts whose time has come, in the order in which they go out: no more than each channel takes
// in 24 hours, and not before its time of day, unless the person chose the time themselves.
std::vector<Due> find_due_posts(store::Connection& db, std::int64_t now);

}  // namespace publishing
