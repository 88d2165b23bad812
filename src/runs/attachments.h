#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "store/profile.h"

namespace runs {

using Paths = std::vector<std::filesystem::path>;

// The second half of prepare() for a request with files: stores them and lets the task wait for approval.
// Must be called without the workspace's lock. When it fails, so has the task. A request without files comes
// back as it is.
Json prepare_attachments(const store::Profile& profile, Json task, const Paths& files);

}  // namespace runs
