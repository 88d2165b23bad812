#pragma once

#include <filesystem>
#include <optional>

#include "store/profile.h"

namespace publishing {

// Returns the path of a picture or video that a run's agent may publish: one that it was given, has
// generated, has in its work folder or may use from the library. Returns nullopt for any other file.
std::optional<std::filesystem::path> find_run_media(const store::Profile& profile, const Json& task,
                                                    const std::string& path);

}  // namespace publishing
