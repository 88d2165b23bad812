#pragma once

#include <vector>

#include "pictures/photo.h"

namespace pictures {

// Which pixels of a row or column one pixel of the result is made of, and how
// much each counts.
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

// Makes a smaller or larger picture of a part of another, while that passes by
// row by row.
class Scaler {
  public:
    Scaler(Stretch across, Stretch down, Size size, int channels, Filter filter);

    void add_row(const float* row);  // the next one, of the whole other picture
    Picture result;

  private:
    void finish_row();

    std::vector<Share> columns_;
    std::vector<Share> rows_;
    // First down, then across: of the other picture only what some rows of the
    // result are made of is kept.
    std::vector<std::vector<float>> open_;
    std::size_t first_value_ = 0;  // of the other's rows
    int next_ = 0;
    std::size_t done_ = 0;
};

}  // namespace pictures
