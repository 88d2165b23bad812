#pragma once

#include <optional>
#include <string_view>

#include "store/connection.h"

namespace runs {

// Hands a request whose account can't go on ("limit", "sign-in" or "overloaded") to the next account that the
// person allowed for its agent. The record then keeps what the last one did as one of its attempts. Gives the
// entry of its activity that tells the person; nothing when no account is left, and the task is as it was.
std::optional<Json> go_on_with_next_account(store::Connection& db, Json& task, std::string_view reason);

// Whether another account would go on if nothing in the request had been approved for this one alone.
bool is_held_by_approved_data(store::Connection& db, const Json& task);

// Closes what was done so far as an attempt of its own. `next` is the entry that tells who goes on.
void keep_attempt(Json& task, const Json& next);

}  // namespace runs
