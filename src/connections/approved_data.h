#pragma once

#include "runs/preparation_steps.h"

// Adds GitHub data that the user has approved to runs with the same agent, account and project.
namespace connections {

void add_approved_data(runs::Preparation& preparation);

// Repeats the check before the run starts. Fails if any of the data has since been revoked or renewed.
void check_approved_data(store::Connection& db, const Json& task);

}  // namespace connections
