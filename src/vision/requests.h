#pragma once

#include <functional>
#include <stop_token>

#include "runs/after_run.h"

// What agents want added to boards is carried out when their run has ended, beside everything else, because
// it fetches pictures. Each thing is stored together with what is still to do, so an app that was closed or
// killed goes on behind it.
namespace vision {

// A step after a run: takes down what its agent asked for.
void take_board_requests(runs::Finished& run);

// The work itself, for one round, and what begins another one. The first round finds what the last app left.
using Round = std::function<void(const std::stop_token& stop)>;
Round carry_out_board_requests(store::Profile& profile);
void set_next_round(std::function<void()> begin);

}  // namespace vision
