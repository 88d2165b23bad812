#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Failures carry the operating system's message; callers can replace it with or_fail().
namespace base {

// Returns the content of a regular file of at most `max_bytes`. Symlinks in the parent path are
// followed; the file itself may be one only with `follow_symlinks`.
std::string read_file(const std::filesystem::path& path, std::size_t max_bytes, bool follow_symlinks = true);

// Replaces the file atomically: writes a temporary file, syncs it and renames it.
void write_file(const std::filesystem::path& path, std::string_view bytes, int mode = 0600);

// Syncs the folder, so that new names in it survive a power failure. Ignores errors, since not every file
// system supports it.
void sync_folder(const std::filesystem::path& folder);
void sync_file(const std::filesystem::path& file);  // fails if the data can't be written to the disk
// Syncs everything on the folder's disk, which is faster than syncing many files. Ignores errors.
void sync_disk_of(const std::filesystem::path& folder);

// Copies a regular file of at most `max_bytes` with its modification time. Replaces no existing file,
// leaves nothing behind on failure and doesn't follow symlinks.
void copy_file(const std::filesystem::path& source, const std::filesystem::path& target,
               std::uint64_t max_bytes);

// Writes all bytes, continuing after partial or interrupted writes.
void write_all(int file, std::string_view bytes);

// Removes a file or folder as far as possible. Renames it first, so that a partly deleted folder never keeps
// its name. If the process is killed meanwhile, the rest remains next to it, with `removed_extension`.
void remove_recursively(const std::filesystem::path& path);
inline constexpr std::string_view removed_extension = ".removed";

// Creates the folder and its missing parents, accessible only to this user.
void make_private_folder(const std::filesystem::path& path);

// Whether `path` is `folder` or inside it, after resolving symlinks in both. False if either doesn't exist.
bool is_inside(const std::filesystem::path& path, const std::filesystem::path& folder);

// Returns the paths of the folder's entries in no particular order; empty if it can't be read.
std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);

// Owns a file descriptor and closes it.
class Descriptor {
  public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~Descriptor() { reset(); }
    int get() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }
    int release() {
        const int number = number_;
        number_ = -1;
        return number;
    }
    void reset(int number = -1);

  private:
    int number_ = -1;
};

}  // namespace base
