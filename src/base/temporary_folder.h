#pragma once

#include <cstdlib>
#include <filesystem>

#include "base/failure.h"
#include "base/files.h"

namespace base {

// Creates a temporary folder that only this user can access, and deletes it with its contents.
class TemporaryFolder {
  public:
    // Appends random characters to `prefix`. `error_message` is the message for the user if the folder can't
    // be created.
    TemporaryFolder(const std::filesystem::path& prefix, const char* error_message) {
        std::string pattern = prefix.native() + "XXXXXX";
        if (!::mkdtemp(pattern.data())) throw Failure{error_message};
        path_ = pattern;
    }
    ~TemporaryFolder() { remove_recursively(path_); }
    TemporaryFolder(const TemporaryFolder&) = delete;
    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
};

}  // namespace base
