#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/file_lock.h"

namespace media {

// An external program that is downloaded on first use. Only this exact release is accepted, by its SHA-256
// digests. Without them, nothing is downloaded or run.
struct Component {
    struct File {
        std::string path;  // in the archive, and in the component's folder
        std::string sha256;
    };
    std::string folder;  // within the profile, one per release: "media-engine/NAME-VERSION"
    std::string url;     // URL of a ZIP archive
    std::uint64_t size = 0;
    std::string sha256;
    std::vector<File> files;  // the program first; other files in the archive are not unpacked
    std::string version;
    std::string license;
    std::string source;  // web page about the program
};

// Returns the path of an installed component's program. Fails if one of its files is missing or was changed.
std::filesystem::path find_installed(const std::filesystem::path& profile, const Component& component);

// Takes a shared lock that keeps install() from replacing the component. Hold it while the program runs.
platform::FileLock lock_installed(const std::filesystem::path& profile, const Component& component);

// Returns the path of the component's program, after downloading it if it is missing or damaged. Concurrent
// callers wait for the first one and use its result.
std::filesystem::path install(const std::filesystem::path& profile, const Component& component,
                              const std::stop_token& stop = {});

}  // namespace media
