#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "pictures/picture.h"

// Decodes photos (JPEG, PNG, WebP, GIF) for all code in this folder. The decoders are in a module that is
// loaded at its first use.
namespace pictures {

// Which part of a photo is kept when it is cut: 0 keeps the left or upper edge, 1 the other one.
struct Focus {
    double x = 0.5;
    double y = 0.5;
};

// A part of a photo, and the size to which it is scaled.
struct Cut {
    int left = 0;
    int top = 0;
    Size part;
    Size size;
};

// Returns the largest part with the aspect ratio of `size`.
Cut fill(Size photo, Size size, Focus focus = {});

// Returns the whole photo, scaled up or down to fit into the box.
Cut fit(Size photo, Size box);

enum class Filter { average, linear, lanczos };

struct ReadOptions {
    Filter filter = Filter::lanczos;
    int channels = 3;  // see Picture
    // If false, a large JPEG is decoded at a reduced size where the result is as good.
    bool every_pixel = false;
    // If true, keeps the colors that some files have under transparent pixels. These are white otherwise.
    bool hidden_colors = false;
    int longest_side = 16'000;  // in pixels; larger photos are refused
    std::uint64_t max_bytes = 256 << 20;
};

// Returns the parts that are needed from a photo, given its upright size.
using CutSelector = std::function<std::vector<Cut>(Size photo)>;

struct Functions {
    // Returns all chosen parts, upright and in sRGB. The file is read once. Fails with "Picture cannot be
    // decoded", "Picture is too large or invalid" or "Picture is empty".
    std::vector<Picture> (*read)(std::string_view file, const CutSelector& selector,
                                 const ReadOptions& options);

    std::string (*write_jpeg)(const Picture& picture, int quality);
};
inline constexpr const char* functions_symbol = "tavrel_pictures";

const Functions& module();

// Failure kind: the photo is intact, but has more pixels than are read.
inline constexpr const char* too_large = "picture-too-large";

// Failure that tells which of several files can't be read.
class UnreadableFile : public Failure {
  public:
    UnreadableFile(const Failure& cause, std::filesystem::path file)
        : Failure(cause), file(std::move(file)) {}
    const std::filesystem::path file;
};

// Returns all chosen parts of a photo. Throws UnreadableFile.
std::vector<Picture> read_photo(const std::filesystem::path& path, const CutSelector& selector);

// Returns the file's content, with HEIC and AVIF converted to JPEG. Fails with "Cannot open picture".
std::string read_photo_file(const std::filesystem::path& path);

// Returns one part of a photo. Fails with "Picture cannot be decoded", whatever is wrong with the content.
Picture open_picture(const std::filesystem::path& path, const std::function<Cut(Size photo)>& selector,
                     const ReadOptions& options = {});

}  // namespace pictures
