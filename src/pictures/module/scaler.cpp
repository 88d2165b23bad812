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

// Removes weights of zero at both ends. Only for pictures that keep their size, where each pixel comes from a
// single one. In an enlarged picture, only some shares would be shortened. Then `first` could decrease from
// one share to the next, which Scaler doesn't support.
void leave_out_nothing(Share& share) {
    constexpr float nothing = 1e-6F;
    while (share.weights.size() > 1 && std::abs(share.weights.back()) < nothing)
        share.weights.pop_back();
    while (share.weights.size() > 1 && std::abs(share.weights.front()) < nothing) {
        share.weights.erase(share.weights.begin());
        ++share.first;
    }
}

std::vector<Share> shares(Stretch of, int count, Filter filter) {
    const double ratio = of.length / count;
    const int first = static_cast<int>(std::floor(of.from + 1e-6));
    const int end = std::max(first + 1, static_cast<int>(std::ceil(of.from + of.length - 1e-6)));
    std::vector<Share> all;
    for (int i = 0; i < count; ++i)
        all.push_back(share(of.from + (i + 0.5) * ratio, std::max(ratio, 1.0), filter, first, end));
    if (ratio == 1) std::ranges::for_each(all, leave_out_nothing);
    return all;
}

// Returns how many rows of the result a single row of the source can contribute to.
std::size_t most_open(const std::vector<Share>& rows) {
    std::size_t most = 1;
    for (std::size_t first = 0, i = 0; i < rows.size(); ++i) {
        while (rows[first].end() <= rows[i].first)
            ++first;
        most = std::max(most, i - first + 1);
    }
    return most;
}

// Vector of four floats, on which the processor works at once.
using Four [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

const Four& four(const float* numbers) {
    return *reinterpret_cast<const Four*>(numbers);
}

float grey_at(const float* pixels, const std::vector<float>& weights) {
    Four sums{};
    std::size_t i = 0;
    for (; i + 4 <= weights.size(); i += 4)
        sums += four(&weights[i]) * four(pixels + i);
    float sum = sums[0] + sums[1] + sums[2] + sums[3];
    for (; i < weights.size(); ++i)
        sum += weights[i] * pixels[i];
    return sum;
}

// Uses two sums, so that no step has to wait for the previous one.
Four colour_at(const float* pixels, const std::vector<float>& weights) {
    Four even{};
    Four odd{};
    std::size_t i = 0;
    for (; i + 2 <= weights.size(); i += 2) {
        even += weights[i] * four(pixels + 4 * i);
        odd += weights[i + 1] * four(pixels + 4 * i + 4);
    }
    if (i < weights.size()) even += weights[i] * four(pixels + 4 * i);
    return even + odd;
}

void add(std::vector<float>& sum, const std::vector<float>& row, float weight) {
    std::size_t i = 0;
    for (; i + 4 <= row.size(); i += 4)
        reinterpret_cast<Four&>(sum[i]) += weight * four(&row[i]);
    for (; i < row.size(); ++i)
        sum[i] += weight * row[i];
}

Byte rounded(float value) {
    return static_cast<Byte>(std::clamp(value + 0.5F, 0.0F, 255.0F));
}

// Like rounded(), but for all colors of a pixel at once.
void write_colours(const Four& colours, Byte* into) {
    using Whole [[gnu::vector_size(16)]] = int;
    const Four none{};
    const Four most = none + 255.0F;
    const Four value = colours + 0.5F;
    const Four bounded = value < none ? none : value > most ? most : value;
    const Whole bytes = __builtin_convertvector(bounded, Whole);
    for (int i = 0; i < 3; ++i)
        into[i] = static_cast<Byte>(bytes[i]);
}

}  // namespace

Scaler::Scaler(Stretch across, Stretch down, Size size, int channels, Filter filter)
    : result(size, channels),
      columns_(shares(across, size.width, filter)),
      rows_(shares(down, size.height, filter)),
      across_(std::size_t(size.width) * numbers_a_pixel(channels)),
      open_(most_open(rows_), std::vector<float>(across_.size())) {}

void Scaler::add_row(const float* row) {
    const int y = next_++;
    if (done_ == rows_.size() || y < rows_[done_].first) return;
    float* into = across_.data();
    for (const Share& column : columns_) {
        const float* const pixels = row + std::size_t(column.first) * numbers_a_pixel(result.channels);
        if (result.channels == 1)
            *into++ = grey_at(pixels, column.weights);
        else
            reinterpret_cast<Four&>(*std::exchange(into, into + 4)) = colour_at(pixels, column.weights);
    }
    for (std::size_t i = done_; i < rows_.size() && rows_[i].first <= y; ++i)
        if (y < rows_[i].end())
            add(open_[i % open_.size()], across_, rows_[i].weights[std::size_t(y - rows_[i].first)]);
    for (; done_ < rows_.size() && rows_[done_].end() <= y + 1; ++done_) {
        std::vector<float>& finished = open_[done_ % open_.size()];
        write_row(finished.data());
        std::ranges::fill(finished, 0.0F);
    }
}

void Scaler::write_row(const float* row) {
    Byte* into = result.at(0, static_cast<int>(done_));
    const int channels = result.channels;
    for (int x = 0; x < result.size.width; ++x, row += numbers_a_pixel(channels), into += channels) {
        if (channels == 1) {
            *into = rounded(row[0]);
        } else if (channels == 3) {
            write_colours(four(row), into);
        } else {
            const float opacity = std::clamp(row[3], 0.0F, 255.0F);
            write_colours(opacity < 0.5F ? Four{} : four(row) * (255 / opacity), into);
            into[3] = rounded(opacity);
        }
    }
}

}  // namespace pictures
