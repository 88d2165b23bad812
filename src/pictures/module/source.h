#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pictures/picture.h"

namespace pictures {

// Decodes a picture file. Opening it reads only what precedes the pixels. All functions fail if the file is
// damaged. The file's bytes must outlive this object.
class Source {
  public:
    struct Options {
        bool grey;     // one channel, if that is faster than colors
        bool opacity;  // with opacity, if the picture has any
        double scale;  // needed scale; if faster, a reduced picture of at least twice this scale is decoded
    };
    virtual ~Source() = default;

    virtual void start(const Options& options) = 0;  // begins to decode the pixels
    virtual const Byte* next_row() = 0;              // from top to bottom; valid until the next call

    Size full_size;                  // size in the file
    Size size;                       // size of the decoded picture
    int channels = 3;                // of the decoded picture
    int orientation = 1;             // as EXIF numbers them
    std::string profile;             // ICC profile; empty for sRGB
    bool is_fully_buffered = false;  // whether the whole picture is in memory while it is read
};

// A picture that has to be decoded as a whole.
class DecodedSource : public Source {
  public:
    const Byte* next_row() override { return pixels.data() + std::size_t(next_++) * row_bytes(); }

  protected:
    std::size_t row_bytes() const { return std::size_t(size.width) * std::size_t(channels); }
    std::vector<Byte> pixels;

  private:
    int next_ = 0;
};

std::unique_ptr<Source> open_jpeg(std::string_view file);
std::unique_ptr<Source> open_png(std::string_view file);
std::unique_ptr<Source> open_webp(std::string_view file);
std::unique_ptr<Source> open_gif(std::string_view file);

// Returns the orientation from the EXIF block, 1 (upright) if there is none.
int parse_exif_orientation(std::string_view exif);

}  // namespace pictures
