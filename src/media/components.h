#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/file_lock.h"

namespace media {

// A program of others that is fetched when it is first needed. It runs only as the very release that was
// chosen here: where a digest is not set, nothing is fetched or accepted.
struct Component {
    struct File {
        std::string path;  // in the archive, and in the component's folder
        std::string sha256;
    };
    std::string folder;   // of this release alone, in the profile: "media-engine/NAME-VERSION"
    std::string address;  // of a ZIP archive
    std::uint64_t size = 0;
    std::string sha256;
    std::vector<File> files;  // the program first; nothing else of the archive is unpacked
    std::string version;
    std::string license;
    std::string source;  // where people read about it
};

// The program of an installed component. Fails when one of its files is missing or was changed.
std::filesystem::path find_installed(const std::filesystem::path& profile, const Component& component);

// Whoever runs it holds this meanwhile, so that nothing takes its place.
platform::FileLock hold_installed(const std::filesystem::path& profile, const Component& component);

// The program, after fetching what is missing or damaged. Whoever else wants it meanwhile waits for the
// outcome.
std::filesystem::path install(const std::filesystem::path& profile, const Component& component,
                              const std::stop_token& stop = {});

}  // namespace media
