#include "pictures/module/scaler.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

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

PixelWeights pixel_weights(double centre, double scale, Filter filter, int first, int end) {
    const double support = radius(filter) * scale;
    first = std::clamp(static_cast<int>(std::ceil(centre - support - 0.5)), first, end - 1);
    end = std::clamp(static_cast<int>(std::ceil(centre + support - 0.5)), first + 1, end);
    PixelWeights result{first, {}};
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

// Removes weights of zero at both ends. Only for pictures that keep their size, where each pixel comes from a
// single one. In an enlarged picture, only some shares would be shortened. Then `first` could decrease from
// one share to the next, which Scaler doesn't support.
void trim_zero_weights(PixelWeights& pixel_weights) {
    constexpr float negligible = 1e-6F;
    while (pixel_weights.weights.size() > 1 && std::abs(pixel_weights.weights.back()) < negligible)
        pixel_weights.weights.pop_back();
    while (pixel_weights.weights.size() > 1 && std::abs(pixel_weights.weights.front()) < negligible) {
        pixel_weights.weights.erase(pixel_weights.weights.begin());
        ++pixel_weights.first;
    }
}

std::vector<PixelWeights> all_pixel_weights(Section section, int count, Filter filter) {
    const double ratio = section.length / count;
    const int first = static_cast<int>(std::floor(section.start + 1e-6));
    const int end = std::max(first + 1, static_cast<int>(std::ceil(section.start + section.length - 1e-6)));
    std::vector<PixelWeights> all;
    for (int i = 0; i < count; ++i)
        all.push_back(
            pixel_weights(section.start + (i + 0.5) * ratio, std::max(ratio, 1.0), filter, first, end));
    if (ratio == 1) std::ranges::for_each(all, trim_zero_weights);
    return all;
}

// Returns how many rows of the result a single row of the source can contribute to.
std::size_t max_open_rows(const std::vector<PixelWeights>& rows) {
    std::size_t maximum = 1;
    for (std::size_t first = 0, i = 0; i < rows.size(); ++i) {
        while (rows[first].end() <= rows[i].first)
            ++first;
        maximum = std::max(maximum, i - first + 1);
    }
    return maximum;
}

// Vector of four floats, on which the processor works at once.
using Float4 [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

const Float4& as_float4(const float* numbers) {
    return *reinterpret_cast<const Float4*>(numbers);
}

float weighted_grey(const float* pixels, const std::vector<float>& weights) {
    Float4 sums{};
    std::size_t i = 0;
    for (; i + 4 <= weights.size(); i += 4)
        sums += as_float4(&weights[i]) * as_float4(pixels + i);
    float sum = sums[0] + sums[1] + sums[2] + sums[3];
    for (; i < weights.size(); ++i)
        sum += weights[i] * pixels[i];
    return sum;
}

// Uses two sums, so that no step has to wait for the previous one.
Float4 weighted_color(const float* pixels, const std::vector<float>& weights) {
    Float4 even{};
    Float4 odd{};
    std::size_t i = 0;
    for (; i + 2 <= weights.size(); i += 2) {
        even += weights[i] * as_float4(pixels + 4 * i);
        odd += weights[i + 1] * as_float4(pixels + 4 * i + 4);
    }
    if (i < weights.size()) even += weights[i] * as_float4(pixels + 4 * i);
    return even + odd;
}

void add(std::vector<float>& sum, const std::vector<float>& row, float weight) {
    std::size_t i = 0;
    for (; i + 4 <= row.size(); i += 4)
        reinterpret_cast<Float4&>(sum[i]) += weight * as_float4(&row[i]);
    for (; i < row.size(); ++i)
        sum[i] += weight * row[i];
}

Byte rounded(float value) {
    return static_cast<Byte>(std::clamp(value + 0.5F, 0.0F, 255.0F));
}

// Like rounded(), but for all colors of a pixel at once.
void write_colors(const Float4& colors, Byte* into) {
    using Whole [[gnu::vector_size(16)]] = int;
    const Float4 none{};
    const Float4 maximum = none + 255.0F;
    const Float4 value = colors + 0.5F;
    const Float4 bounded = value < none ? none : value > maximum ? maximum : value;
    const Whole bytes = __builtin_convertvector(bounded, Whole);
    for (int i = 0; i < 3; ++i)
        into[i] = static_cast<Byte>(bytes[i]);
}

}  // namespace

Scaler::Scaler(Section across, Section down, Size size, int channels, Filter filter)
    : result(size, channels),
      columns_(all_pixel_weights(across, size.width, filter)),
      rows_(all_pixel_weights(down, size.height, filter)),
      scaled_row_(std::size_t(size.width) * floats_per_pixel(channels)),
      open_rows_(max_open_rows(rows_), std::vector<float>(scaled_row_.size())) {}

void Scaler::add_row(const float* row) {
    const int y = next_row_++;
    if (finished_rows_ == rows_.size() || y < rows_[finished_rows_].first) return;
    float* into = scaled_row_.data();
    for (const PixelWeights& column : columns_) {
        const float* const pixels = row + std::size_t(column.first) * floats_per_pixel(result.channels);
        if (result.channels == 1)
            *into++ = weighted_grey(pixels, column.weights);
        else
            reinterpret_cast<Float4&>(*std::exchange(into, into + 4)) =
                weighted_color(pixels, column.weights);
    }
    for (std::size_t i = finished_rows_; i < rows_.size() && rows_[i].first <= y; ++i)
        if (y < rows_[i].end())
            add(open_rows_[i % open_rows_.size()], scaled_row_,
                rows_[i].weights[std::size_t(y - rows_[i].first)]);
    for (; finished_rows_ < rows_.size() && rows_[finished_rows_].end() <= y + 1; ++finished_rows_) {
        std::vector<float>& finished = open_rows_[finished_rows_ % open_rows_.size()];
        write_row(finished.data());
        std::ranges::fill(finished, 0.0F);
    }
}

void Scaler::write_row(const float* row) {
    Byte* into = result.at(0, static_cast<int>(finished_rows_));
    const int channels = result.channels;
    for (int x = 0; x < result.size.width; ++x, row += floats_per_pixel(channels), into += channels) {
        if (channels == 1) {
            *into = rounded(row[0]);
        } else if (channels == 3) {
            write_colors(as_float4(row), into);
        } else {
            const float opacity = std::clamp(row[3], 0.0F, 255.0F);
            write_colors(opacity < 0.5F ? Float4{} : as_float4(row) * (255 / opacity), into);
            into[3] = rounded(opacity);
        }
    }
}

}  // namespace pictures
