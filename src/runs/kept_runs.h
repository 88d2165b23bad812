#pragma once

#include "store/profile.h"

// Finished runs that the workspace could not save are kept as files, since an answer may have taken hours.
namespace runs {

void keep_run(const std::filesystem::path& profile, const Json& task);  // never fails
void forget_kept_run(const std::filesystem::path& profile, std::string_view task);

// Saves the runs that earlier starts have kept. Those that fail again stay for the next start.
void save_kept_runs(store::Profile& profile);

}  // namespace runs
