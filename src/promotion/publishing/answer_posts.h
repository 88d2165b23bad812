#pragma once

#include <functional>

#include "runs/after_run.h"

// An agent asks for posts at the end of its answer, in a block named "tavrel-posts". Each becomes a post that
// waits for the person, or is approved at once where its channel says so.
namespace publishing {

inline constexpr std::size_t most_posts = 20;  // of one answer

void queue_posts_of_answer(runs::Finished& run);

// For the start: the same for the answers of the last day of work that the app ended too early for.
std::function<void(const std::stop_token& stop)> answers_left(store::Profile& profile);

}  // namespace publishing
