#pragma once

#include <functional>

#include "runs/after_run.h"

// An agent requests posts in a block named "tavrel-posts" at the end of its answer. Each becomes a post that
// waits for the user's approval, or is approved at once if its channel allows it.
namespace publishing {

inline constexpr std::size_t max_posts = 20;  // per answer

void queue_answer_posts(runs::FinishedRun& run);

// Returns the work for the app's start: like queue_answer_posts(), for answers from the last day of use
// that were not handled before the app ended.
std::function<void(const std::stop_token& stop)> queue_posts_of_missed_answers(store::Profile& profile);

}  // namespace publishing
