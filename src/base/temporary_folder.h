#pragma once

#include <cstdlib>
#include <filesystem>

#include "base/failure.h"
#include "base/files.h"

namespace base {

// A new folder for this user alone, which goes with all that is in it.
class TemporaryFolder {
  public:
    // Its name begins with this path. `refusal` is what the person reads when it can't be made.
    TemporaryFolder(const std::filesystem::path& beginning, const char* refusal) {
        std::string pattern = beginning.native() + "XXXXXX";
        if (!::mkdtemp(pattern.data())) throw Failure{refusal};
        path_ = pattern;
    }
    ~TemporaryFolder() { remove_whole(path_); }
    TemporaryFolder(const TemporaryFolder&) = delete;
    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
};

}  // namespace base
