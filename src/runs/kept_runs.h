#pragma once

#include "store/profile.h"

// The ends of runs that the workspace could not take, as files beside it: an answer may have cost hours.
namespace runs {

void keep_run(const std::filesystem::path& profile, const Json& task);  // never fails
void forget_kept_run(const std::filesystem::path& profile, std::string_view task);

// Stores what the last start of the app has left. What fails again waits for the next one.
void save_kept_runs(store::Profile& profile);

}  // namespace runs
