#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

// Tasks that the app starts by itself: summaries, reviews, scheduled work.
namespace runs {

// Stores the prepared task as one that may start at once, with the approval that says why. The caller holds a
// savepoint around both.
void queue_approved(store::Connection& db, Json task, std::string_view reason, const Json& approval);

// The cheapest model of an account, for work in the background; empty when it has none of its own.
std::string economy_model(const Json& account);

}  // namespace runs
