#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace pictures {

using Byte = unsigned char;
inline constexpr std::uint64_t most_decoded_bytes = 512 << 20;

// A picture as it comes out of its file: rows of 8-bit RGB from the top. Opening and reading fail when the
// file is damaged.
class Source {
  public:
    virtual ~Source() = default;
    virtual const Byte* next_row() = 0;  // valid until the next call

    int width = 0;
    int height = 0;
    // Of the picture in the file. A source may give a smaller one where that is quicker, but never one that
    // is smaller than twice what will be kept.
    int full_width = 0;
    int full_height = 0;
    int orientation = 1;  // as EXIF numbers them

  protected:
    void set_size(int wide, int high, int bytes_a_pixel = 3);  // fails when it would need too much memory
};

// A picture that had to be decoded as a whole.
class DecodedSource : public Source {
  public:
    const Byte* next_row() override { return pixels.data() + std::size_t(next_++) * std::size_t(width) * 3; }

  protected:
    std::vector<Byte> pixels;

  private:
    int next_ = 0;
};

std::unique_ptr<Source> open_jpeg(std::string_view file, int longest_side);
std::unique_ptr<Source> open_png(std::string_view file);
std::unique_ptr<Source> open_webp(std::string_view file);
std::unique_ptr<Source> open_gif(std::string_view file);

// What the EXIF block says, 1 (upright) when it says nothing.
int orientation_in(std::string_view exif);

}  // namespace pictures
