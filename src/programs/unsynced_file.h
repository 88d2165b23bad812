#pragma once

#include <fcntl.h>

#include "base/failure.h"
#include "base/files.h"

namespace programs {

// Creates a file for a single run. It is not synced, since nobody needs it after a crash.
inline void write_unsynced_file(const std::filesystem::path& path, std::string_view bytes) {
    const base::Descriptor file{::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
    if (!file) throw Failure{"Cannot write a temporary file"};
    base::write_all(file.get(), bytes);
}

}  // namespace programs
