#pragma once

#include <functional>
#include <stop_token>

#include "runs/after_run.h"

// Carries out what agents have requested for boards. This happens in the background after their run, since
// pictures have to be downloaded. Each result is stored together with the remaining requests, so that the
// work continues if the app was closed or killed.
namespace vision {

// Step after a run: stores the agent's requests.
void store_board_requests(runs::FinishedRun& run);

// board_request_worker() returns the work of one round; set_round_trigger() sets what starts another one.
// The first round also handles requests that were left when the app ended.
using Round = std::function<void(const std::stop_token& stop)>;
Round board_request_worker(store::Profile& profile);
void set_round_trigger(std::function<void()> trigger);

}  // namespace vision
