#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>

#include "base/files.h"

namespace platform {

// A lock that belongs to the open file description, not to the process: closing another descriptor of the
// same file doesn't release it. The kernel releases it when the last copy of the descriptor closes, also
// after a crash.
class FileLock {
  public:
    enum Kind { shared, exclusive };
    static std::optional<FileLock> try_acquire(const std::filesystem::path& file, Kind kind = exclusive);
    static FileLock acquire(const std::filesystem::path& file, Kind kind = exclusive);  // waits
    // Returns nullopt if `stop` is requested before the lock is free.
    static std::optional<FileLock> acquire(const std::filesystem::path& file, const std::stop_token& stop);
    int descriptor() const { return file_.get(); }

  private:
    explicit FileLock(base::Descriptor file) : file_(std::move(file)) {}
    base::Descriptor file_;
};

// Whether any process has the file open for writing. Only for the user's own files.
bool is_being_written(const std::filesystem::path& file);

}  // namespace platform
