#pragma once

#include <vector>

#include "pictures/photo.h"

namespace pictures {

// Pixels of a row or column that contribute to one pixel of the result, with their weights.
struct PixelWeights {
    int first = 0;
    std::vector<float> weights;
    int end() const { return first + static_cast<int>(weights.size()); }
};

// A section of a row or column, which may begin within a pixel.
struct Section {
    double start = 0;
    double length = 0;
};

// Returns the floats per pixel: one for gray, four for colors, which suits the processor's vector unit. The
// last of the four is the opacity.
inline std::size_t floats_per_pixel(int channels) {
    return channels == 1 ? 1 : 4;
}

// Scales a part of a picture up or down while the picture is read row by row.
class Scaler {
  public:
    Scaler(Section across, Section down, Size size, int channels, Filter filter);

    void add_row(const float* row);  // next row of the whole source picture
    Picture result;

  private:
    void write_row(const float* row);

    std::vector<PixelWeights> columns_;
    std::vector<PixelWeights> rows_;
    std::vector<float> scaled_row_;              // current row, scaled to the width of the result
    std::vector<std::vector<float>> open_rows_;  // unfinished rows of the result
    int next_row_ = 0;
    std::size_t finished_rows_ = 0;
};

}  // namespace pictures
