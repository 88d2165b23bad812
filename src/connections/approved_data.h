#pragma once

#include "runs/preparation_steps.h"

// What the person has approved from GitHub reaches the runs of the same agent, account and project.
namespace connections {

void add_approved_data(runs::Preparation& preparation);

// Once more before the run begins: fails when any of that was taken back or renewed since.
void check_approved_data(store::Connection& db, const Json& task);

}  // namespace connections
