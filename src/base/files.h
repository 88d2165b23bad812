#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Failures carry the operating system's own text; callers who have a sentence use or_say().
namespace base {

// The whole of a regular file of at most `most` bytes. Links among its parents are followed; the file itself
// may be a link only when `follow` says so.
std::string read_file(const std::filesystem::path& path, std::size_t most, bool follow = true);

// Replaces the file whole or leaves it as it was: written aside, synced, renamed.
void write_file(const std::filesystem::path& path, std::string_view bytes, int mode = 0600);

// Whether a name in the folder outlives a power cut is settled only with this. Not every file system can.
void sync_folder(const std::filesystem::path& folder);
void sync_file(const std::filesystem::path& file);  // fails where the disk can't take it

// Copies a regular file of at most `most` bytes with its time of change. Replaces nothing and leaves nothing
// behind when it fails. Links are not followed.
void copy_file(const std::filesystem::path& source, const std::filesystem::path& target, std::uint64_t most);

// All of it to an open file.
void write_all(int file, std::string_view bytes);

// Removes a file or folder as well as it can. It leaves its place in one step, so that half a folder never
// stands under its name; what a kill leaves behind is beside it, with this ending.
void remove_whole(const std::filesystem::path& path);
inline constexpr std::string_view removed_ending = ".removed";

// Makes the folder with its parents; what is made is the user's alone.
void make_private_folder(const std::filesystem::path& path);

// Whether `path`, both resolved, is `folder` or lies inside it.
bool is_inside(const std::filesystem::path& path, const std::filesystem::path& folder);

// What a folder holds, in no order; nothing when it cannot be read.
std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);

// A descriptor that closes itself.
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
