#include "pictures/module/scaler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace pictures {

namespace {

double radius(Filter filter) {
    if (filter == Filter::average) return 0.5;
    return filter == Filter::linear ? 1 : 3;
}

double weight(Filter filter, double distance) {
    const double x = std::abs(distance);
    if (filter == Filter::average) return 1;
    if (filter == Filter::linear) return std::max(0.0, 1 - x);
    if (x < 1e-6) return 1;
    const double angle = std::numbers::pi * x;
    return 3 * std::sin(angle) * std::sin(angle / 3) / (angle * angle);
}

Share share(double centre, double scale, Filter filter, int first, int end) {
    const double reach = radius(filter) * scale;
    first = std::clamp(static_cast<int>(std::ceil(centre - reach - 0.5)), first, end - 1);
    end = std::clamp(static_cast<int>(std::ceil(centre + reach - 0.5)), first + 1, end);
    Share result{first, {}};
    double sum = 0;
    for (int pixel = first; pixel < end; ++pixel) {
        const double part = weight(filter, (pixel + 0.5 - centre) / scale);
        result.weights.push_back(static_cast<float>(part));
        sum += part;
    }
    for (float& part : result.weights)
        part /= static_cast<float>(sum);
    return result;
}

std::vector<Share> shares(Stretch of, int count, Filter filter) {
    const double ratio = of.length / count;
    const int first = static_cast<int>(std::floor(of.from + 1e-6));
    const int end = std::max(first + 1, static_cast<int>(std::ceil(of.from + of.length - 1e-6)));
    std::vector<Share> all;
    for (int i = 0; i < count; ++i)
        all.push_back(share(of.from + (i + 0.5) * ratio, std::max(ratio, 1.0), filter, first, end));
    return all;
}

// How many rows of the result one row of the source can belong to.
std::size_t most_open(const std::vector<Share>& rows) {
    std::size_t most = 1;
    for (std::size_t first = 0, i = 0; i < rows.size(); ++i) {
        while (rows[first].end() <= rows[i].first)
            ++first;
        most = std::max(most, i - first + 1);
    }
    return most;
}

// In steps of a fixed length, which every compiler turns into vector
// instructions.
void add(float* __restrict into, const float* __restrict row, float weight, std::size_t count) {
    constexpr std::size_t step = 16;
    std::size_t i = 0;
    for (; i + step <= count; i += step) {
        for (std::size_t k = 0; k < step; ++k)
            into[i + k] += weight * row[i + k];
    }
    for (; i < count; ++i)
        into[i] += weight * row[i];
}

Byte rounded(float value) {
    return static_cast<Byte>(std::clamp(value + 0.5F, 0.0F, 255.0F));
}

template <std::size_t channels>
void write_row(const float* row, const std::vector<Share>& columns, Byte* into) {
    const int first = columns.front().first;
    for (const Share& share : columns) {
        float colour[channels] = {};
        const float* pixel = row + std::size_t(share.first - first) * channels;
        for (const float weight : share.weights) {
            for (std::size_t i = 0; i < channels; ++i)
                colour[i] += weight * *pixel++;
        }
        if constexpr (channels == 4) {
            const float opacity = std::clamp(colour[3], 0.0F, 255.0F);
            for (std::size_t i = 0; i < 3; ++i)
                colour[i] = opacity < 0.5F ? 0 : colour[i] * 255 / opacity;
        }
        for (const float value : colour)
            *into++ = rounded(value);
    }
}

}  // namespace

Scaler::Scaler(Stretch across, Stretch down, Size size, int channels, Filter filter)
    : result(size, channels),
      columns_(shares(across, size.width, filter)),
      rows_(shares(down, size.height, filter)) {
    const std::size_t width = std::size_t(columns_.back().end() - columns_.front().first);
    open_.assign(most_open(rows_), std::vector<float>(width * std::size_t(channels)));
    first_value_ = std::size_t(columns_.front().first) * std::size_t(channels);
}

void Scaler::add_row(const float* row) {
    const int y = next_++;
    for (std::size_t i = done_; i < rows_.size() && rows_[i].first <= y; ++i) {
        if (y >= rows_[i].end()) continue;
        std::vector<float>& sum = open_[i % open_.size()];
        add(sum.data(), row + first_value_, rows_[i].weights[std::size_t(y - rows_[i].first)], sum.size());
    }
    while (done_ < rows_.size() && rows_[done_].end() <= y + 1)
        finish_row();
}

void Scaler::finish_row() {
    std::vector<float>& row = open_[done_ % open_.size()];
    Byte* const into = result.at(0, static_cast<int>(done_++));
    if (result.channels == 1) write_row<1>(row.data(), columns_, into);
    if (result.channels == 3) write_row<3>(row.data(), columns_, into);
    if (result.channels == 4) write_row<4>(row.data(), columns_, into);
    std::ranges::fill(row, 0.0F);
}

}  // namespace pictures
