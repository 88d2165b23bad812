#pragma once

#include <filesystem>
#include <optional>

#include "base/json.h"
#include "media/components.h"

// The engine that cuts and joins videos is FFmpeg. It only ever runs confined (programs/isolation.h).
namespace media {

// What this system fetches of it. On Linux nothing: the distributions bring FFmpeg, and it is found on the
// search path.
const Component* engine_release();

// Its program; fails with the sentence that says what to do.
std::filesystem::path find_engine(const std::filesystem::path& profile,
                                  const Component* release = engine_release());

// The same for work in several runs: nothing takes its place while this lives.
struct Engine {
    std::filesystem::path program;
    std::optional<platform::FileLock> held;
};
Engine hold_engine(const std::filesystem::path& profile, const Component* release = engine_release());

// {installed, sandboxAvailable}, and of what is fetched {downloadBytes, license, source, version}. Looks only
// whether it is there, not whether it is whole.
Json engine_status(const std::filesystem::path& profile, const Component* release = engine_release());

// Makes sure that it is there and can be confined. Gives the status.
Json install_engine(const std::filesystem::path& profile, const Component* release = engine_release());

}  // namespace media
