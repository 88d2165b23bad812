#pragma once

#include <filesystem>
#include <optional>

#include "store/profile.h"

namespace publishing {

// A picture or video that a run's agent may let go out, resolved: one that it was given, has drawn, has where
// it worked or may use of the library. Nothing for any other.
std::optional<std::filesystem::path> find_media_of_run(const store::Profile& profile, const Json& task,
                                                       const std::string& path);

}  // namespace publishing
