#include "pictures/module/shrink.h"

#include <algorithm>
#include <cmath>

namespace pictures {

namespace {

// Which pixels of a row or column one pixel of the result is made of, and how much each counts.
struct Share {
    int first = 0;
    std::vector<float> weights;
    int last() const { return first + static_cast<int>(weights.size()) - 1; }
};

std::vector<Share> shares(int from, int to) {
    const double ratio = double(from) / to;
    std::vector<Share> all(static_cast<std::size_t>(to));
    for (int i = 0; i < to; ++i) {
        const double centre = (i + 0.5) * ratio;
        Share& share = all[static_cast<std::size_t>(i)];
        share.first = std::clamp(static_cast<int>(std::floor(centre - ratio)), 0, from - 1);
        const int end = std::clamp(static_cast<int>(std::ceil(centre + ratio)), share.first + 1, from);
        double sum = 0;
        for (int pixel = share.first; pixel < end; ++pixel) {
            const double weight = std::max(0.0, 1 - std::abs(pixel + 0.5 - centre) / ratio);
            share.weights.push_back(static_cast<float>(weight));
            sum += weight;
        }
        for (float& weight : share.weights)
            weight /= static_cast<float>(sum);
    }
    return all;
}

void add_row(std::vector<float>& sum, const Byte* row, float weight) {
    float* const into = sum.data();
    const std::size_t count = sum.size();
    for (std::size_t i = 0; i < count; ++i)
        into[i] += weight * row[i];
}

void write_row(const std::vector<float>& row, const std::vector<Share>& columns, Byte* into) {
    for (const Share& share : columns) {
        float colour[3] = {0.5F, 0.5F, 0.5F};
        const float* pixel = row.data() + std::size_t(share.first) * 3;
        for (const float weight : share.weights) {
            for (int i = 0; i < 3; ++i)
                colour[i] += weight * *pixel++;
        }
        for (const float value : colour)
            *into++ = static_cast<Byte>(std::clamp(value, 0.0F, 255.0F));
    }
}

int kept(int side, double factor) {
    return std::max(1, static_cast<int>(std::lround(side * factor)));
}

}  // namespace

Picture shrink(Source& source, int longest_side) {
    const double factor =
        std::min(1.0, double(longest_side) / std::max(source.full_width, source.full_height));
    Picture picture{kept(source.full_width, factor), kept(source.full_height, factor), {}};
    const std::size_t row_bytes = std::size_t(picture.width) * 3;
    picture.pixels.resize(row_bytes * std::size_t(picture.height));
    Byte* into = picture.pixels.data();
    if (picture.width == source.width && picture.height == source.height) {
        for (int y = 0; y < source.height; ++y, into += row_bytes)
            std::copy_n(source.next_row(), row_bytes, into);
        return picture;
    }

    // First down, then across: of the large picture only the rows that a few results are made of are kept.
    const std::vector<Share> rows = shares(source.height, picture.height);
    const std::vector<Share> columns = shares(source.width, picture.width);
    std::vector<std::vector<float>> open(5, std::vector<float>(std::size_t(source.width) * 3));
    std::size_t done = 0;
    for (int y = 0; y < source.height; ++y) {
        const Byte* const row = source.next_row();
        for (std::size_t i = done; i < rows.size() && rows[i].first <= y; ++i) {
            if (y <= rows[i].last())
                add_row(open[i % open.size()], row, rows[i].weights[std::size_t(y - rows[i].first)]);
        }
        for (; done < rows.size() && rows[done].last() <= y; ++done, into += row_bytes) {
            std::vector<float>& finished = open[done % open.size()];
            write_row(finished, columns, into);
            std::ranges::fill(finished, 0.0F);
        }
    }
    return picture;
}

Picture upright(Picture picture, int orientation) {
    if (orientation == 1) return picture;
    const bool turned = orientation >= 5;
    Picture result{picture.width, picture.height, std::vector<Byte>(picture.pixels.size())};
    if (turned) std::swap(result.width, result.height);
    const bool from_right = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
    const bool from_bottom = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
    Byte* into = result.pixels.data();
    for (int y = 0; y < result.height; ++y) {
        for (int x = 0; x < result.width; ++x) {
            int from_x = turned ? y : x;
            int from_y = turned ? x : y;
            if (from_right) from_x = picture.width - 1 - from_x;
            if (from_bottom) from_y = picture.height - 1 - from_y;
            const std::size_t pixel = std::size_t(from_y) * std::size_t(picture.width) + std::size_t(from_x);
            into = std::copy_n(picture.pixels.data() + 3 * pixel, 3, into);
        }
    }
    return result;
}

}  // namespace pictures
