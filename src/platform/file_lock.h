#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>

#include "base/files.h"

namespace platform {

// A lock on a file that belongs to the open file, not to the process: closing another descriptor of the same
// file does not drop it, and it ends with the process however that ends.
class FileLock {
  public:
    enum Kind { shared, exclusive };
    static std::optional<FileLock> try_take(const std::filesystem::path& file, Kind kind = exclusive);
    static FileLock take(const std::filesystem::path& file, Kind kind = exclusive);  // waits
    // Nothing when the stop comes before the turn.
    static std::optional<FileLock> take(const std::filesystem::path& file, const std::stop_token& stop);
    int descriptor() const { return file_.get(); }

  private:
    explicit FileLock(base::Descriptor file) : file_(std::move(file)) {}
    base::Descriptor file_;
};

// Whether somebody has the file open for writing; only of the user's own files.
bool is_being_written(const std::filesystem::path& file);

}  // namespace platform
