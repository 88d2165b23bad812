#pragma once

#include <filesystem>
#include <optional>

#include "base/json.h"
#include "media/components.h"

// The engine that cuts and joins videos is FFmpeg. It always runs confined (programs/isolation.h).
namespace media {

// Returns the release to download. Null on Linux, where distributions provide FFmpeg on the search path.
const Component* engine_release();

// Returns the path of the engine's program. Fails with a message that tells the user what to do.
std::filesystem::path find_engine(const std::filesystem::path& profile,
                                  const Component* release = engine_release());

// The engine's program, for work that runs it several times. It can't be replaced while this object exists.
struct Engine {
    std::filesystem::path program;
    std::optional<platform::FileLock> lock;
};
Engine lock_engine(const std::filesystem::path& profile, const Component* release = engine_release());

// Returns {installed, sandboxAvailable, downloadBytes, license, source, version}. `installed` is false if the
// engine can't be confined. The last four are 0 or empty without a release. Checks only whether the engine
// exists, not whether it is intact.
Json engine_status(const std::filesystem::path& profile, const Component* release = engine_release());

// Makes sure that the engine is installed and can be confined, otherwise fails. Returns engine_status().
Json install_engine(const std::filesystem::path& profile, const Component* release = engine_release());

}  // namespace media
