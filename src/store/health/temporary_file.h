#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "base/failure.h"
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

// A full disk is no fault of the copy that is read.
struct FullDisk : Failure {
    FullDisk() : Failure{"There is too little room on the disk for a copy of the workspace"} {}
};
void need_room(const std::filesystem::path& folder, std::uintmax_t bytes);

// One that becomes a copy in the backups folder, which may lie on another disk: so it is made inside. Also
// for whole workspaces that are needed for a moment: the system's temporary files may lie in memory. What a
// kill leaves goes at the next start.
inline constexpr const char* unfinished_folder = "backups/unfinished";
inline constexpr const char* unfinished_beside_folder = "backups-here/unfinished";
std::unique_ptr<TemporaryFile> unfinished_copy(const std::filesystem::path& profile);
std::unique_ptr<TemporaryFile> unfinished_beside(const std::filesystem::path& copy);  // of the same kind
bool is_being_made(std::string_view name);                                            // by this process

}  // namespace health
