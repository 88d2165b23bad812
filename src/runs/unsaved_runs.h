#pragma once

#include "store/profile.h"

// Finished runs that the workspace could not save are kept as files, since an answer may have taken hours.
namespace runs {

void store_unsaved_run(const std::filesystem::path& profile, const Json& task);  // never fails
void delete_unsaved_run(const std::filesystem::path& profile, std::string_view task);

// Saves the runs that earlier starts have kept. Those that fail again stay for the next start.
void save_unsaved_runs(store::Profile& profile);

}  // namespace runs
