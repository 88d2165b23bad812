#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "base/failure.h"
#include "base/files.h"

namespace health {

// A new file with access for the user alone. Deleted with this object unless published.
class TemporaryFile {
  public:
    explicit TemporaryFile(std::filesystem::path path);  // fails with the system's error message
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    const std::filesystem::path& path() const { return path_; }
    int file() const { return file_.get(); }
    void close() { file_.reset(); }  // the file stays

    // Renames the file to its final name. Never replaces an existing file.
    void publish(const std::filesystem::path& target);

  private:
    std::filesystem::path path_;
    base::Descriptor file_;
};

std::string temporary_name();  // ".tmp" and six characters

// A type of its own, so that a full disk is not mistaken for a damaged copy.
struct FullDisk : Failure {
    FullDisk() : Failure{"There is too little room on the disk for a copy of the workspace"} {}
};
void require_disk_space(const std::filesystem::path& folder, std::uintmax_t bytes);

// Temporary files for new backups. They are inside the backups folder, which may be on another disk. Also for
// whole workspaces that are needed briefly, since the system's temporary folder may be in memory. The next
// start removes the files of a killed process.
inline constexpr const char* unfinished_folder = "backups/unfinished";
inline constexpr const char* fallback_unfinished_folder = "backups-here/unfinished";
std::unique_ptr<TemporaryFile> unfinished_copy(const std::filesystem::path& profile);
std::unique_ptr<TemporaryFile> unfinished_sibling(const std::filesystem::path& copy);  // same extension
bool is_from_this_process(std::string_view name);

}  // namespace health
