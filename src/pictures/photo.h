#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "pictures/picture.h"

// How everything in this room gets at the pixels of a photo (JPEG, PNG, WebP, GIF). The libraries that read
// photos lie in a module, which is opened at its first use.
namespace pictures {

// Where a photo is cut: 0 keeps the left or upper edge, 1 the other one.
struct Focus {
    double x = 0.5;
    double y = 0.5;
};

// A part of a photo, and the size that it gets.
struct Cut {
    int left = 0;
    int top = 0;
    Size part;
    Size size;
};

// The largest part with the shape of `size`.
Cut fill(Size photo, Size size, Focus focus = {});

// The whole photo as large as it fits into the box; smaller ones are enlarged.
Cut fit(Size photo, Size box);

enum class Filter { average, linear, lanczos };

struct Reading {
    Filter filter = Filter::lanczos;
    int channels = 3;  // see Picture
    // Else a large JPEG is read at a reduced size where that is as good.
    bool every_pixel = false;
    // What some files keep under their transparent places, which are white otherwise.
    bool hidden_colours = false;
    int longest_side = 16'000;  // what is larger is refused
    std::uint64_t most_bytes = 256 << 20;
};

// Says what is wanted of a photo that is this large when it stands upright.
using Choice = std::function<std::vector<Cut>(Size photo)>;

struct Functions {
    // All that was chosen, upright and in sRGB, made while the file is read once. Fails with "Picture cannot
    // be decoded", "Picture is too large or invalid" or "Picture is empty".
    std::vector<Picture> (*read)(std::string_view file, const Choice& choice, const Reading& reading);

    std::string (*write_jpeg)(const Picture& picture, int quality);
};
inline constexpr const char* functions_symbol = "tavrel_pictures";

const Functions& module();

// The kind of a failure: the photo is whole, but has more pixels than are read.
inline constexpr const char* too_large = "picture-too-large";

// Which of several files it is that can't be read.
class UnreadableFile : public Failure {
  public:
    UnreadableFile(const Failure& why, std::filesystem::path file) : Failure(why), file(std::move(file)) {}
    const std::filesystem::path file;
};

// All that was chosen of a photo. Fails as UnreadableFile.
std::vector<Picture> read_photo(const std::filesystem::path& path, const Choice& choice);

// A HEIC or AVIF comes as a JPEG. Fails with "Cannot open picture".
std::string read_photo_file(const std::filesystem::path& path);

// One picture of a photo, whatever is wrong with it said as "Picture cannot be decoded".
Picture open_picture(const std::filesystem::path& path, const std::function<Cut(Size photo)>& choice,
                     const Reading& reading = {});

}  // namespace pictures
