#pragma once

#include <functional>

#include "runs/after_run.h"

// An agent requests posts in a block named "tavrel-posts" at the end of its answer. Each becomes a post that
// waits for the user's approval, or is approved at once if its channel allows it.
namespace publishing {

inline constexpr std::size_t most_posts = 20;  // per answer

void queue_posts_of_answer(runs::Finished& run);

// Returns the work for the app's start: like queue_posts_of_answer(), for answers from the last day of use
// that were not handled before the app ended.
std::function<void(const std::stop_token& stop)> answers_left(store::Profile& profile);

}  // namespace publishing
