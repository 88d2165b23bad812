#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pictures/picture.h"

namespace pictures {

// A picture as it comes out of its file. Opening reads only what stands before the pixels; that and all else
// fails when the file is damaged. The file must outlive it.
class Source {
  public:
    struct Wish {
        bool grey;     // if that is quicker than colours
        bool opacity;  // if it has any
        double scale;  // of a smaller picture, if that is quicker; it may be twice as large or more
    };
    virtual ~Source() = default;

    virtual void start(const Wish& wish) = 0;  // with the pixels, whose rows come from the top
    virtual const Byte* next_row() = 0;        // valid until the next call

    Size full;                // in the file
    Size size;                // of what the rows make up
    int channels = 3;         // of the rows
    int orientation = 1;      // as EXIF numbers them
    std::string profile;      // of its colours; empty for sRGB
    bool held_whole = false;  // while it is read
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

// What the EXIF block says, 1 (upright) when it says nothing.
int orientation_in(std::string_view exif);

}  // namespace pictures
