#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "base/files.h"

namespace health {

// A new file of the user's alone that goes with the object, unless it is published.
class TemporaryFile {
  public:
    explicit TemporaryFile(std::filesystem::path path);  // fails with the system's reason
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    const std::filesystem::path& path() const { return path_; }
    int file() const { return file_.get(); }
    void close() { file_.reset(); }  // the file stays

    // Gives it its final name and never replaces anything.
    void publish(const std::filesystem::path& target);

  private:
    std::filesystem::path path_;
    base::Descriptor file_;
};

std::string temporary_name();  // ".tmp" and six signs

// One that becomes a copy in the backups folder. What a kill leaves of it goes with a later start.
inline constexpr const char* unfinished_folder = "unfinished-copies";
std::unique_ptr<TemporaryFile> unfinished_copy(const std::filesystem::path& profile);

}  // namespace health
