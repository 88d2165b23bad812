#pragma once

#include <vector>

#include "pictures/photo.h"

namespace pictures {

// Which pixels of a row or column one pixel of the result is made of, and how much each counts.
struct Share {
    int first = 0;
    std::vector<float> weights;
    int end() const { return first + static_cast<int>(weights.size()); }
};

// A stretch of a row or column, which may begin within a pixel.
struct Stretch {
    double from = 0;
    double length = 0;
};

// Grey pixels are one number. Colours are four, as processors like them; the last is the opacity.
inline std::size_t numbers_a_pixel(int channels) {
    return channels == 1 ? 1 : 4;
}

// Makes a smaller or larger picture of a part of another, while that passes by row by row.
class Scaler {
  public:
    Scaler(Stretch across, Stretch down, Size size, int channels, Filter filter);

    void add_row(const float* row);  // the next one, of the whole other picture
    Picture result;

  private:
    void write_row(const float* row);

    std::vector<Share> columns_;
    std::vector<Share> rows_;
    std::vector<float> across_;             // the row, already as wide as the result
    std::vector<std::vector<float>> open_;  // rows of the result that are not finished
    int next_ = 0;
    std::size_t done_ = 0;
};

}  // namespace pictures
