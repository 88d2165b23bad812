#pragma once

#include <filesystem>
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

}  // namespace health
