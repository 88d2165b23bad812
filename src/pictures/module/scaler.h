#pragma once

#include <vector>

#include "pictures/photo.h"

namespace pictures {

// Pixels of a row or column that contribute to one pixel of the result, with their weights.
struct Share {
    int first = 0;
    std::vector<float> weights;
    int end() const { return first + static_cast<int>(weights.size()); }
};

// A section of a row or column, which may begin within a pixel.
struct Stretch {
    double from = 0;
    double length = 0;
};

// Returns the floats per pixel: one for gray, four for colors, which suits the processor's vector unit. The
// last of the four is the opacity.
inline std::size_t numbers_a_pixel(int channels) {
    return channels == 1 ? 1 : 4;
}

// Scales a part of a picture up or down while the picture is read row by row.
class Scaler {
  public:
    Scaler(Stretch across, Stretch down, Size size, int channels, Filter filter);

    void add_row(const float* row);  // next row of the whole source picture
    Picture result;

  private:
    void write_row(const float* row);

    std::vector<Share> columns_;
    std::vector<Share> rows_;
    std::vector<float> across_;             // current row, scaled to the width of the result
    std::vector<std::vector<float>> open_;  // unfinished rows of the result
    int next_ = 0;
    std::size_t done_ = 0;
};

}  // namespace pictures
