#include "attachments/documents/sheet_text.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <fmt/core.h>

namespace attachments {

void Sheet::add(std::uint32_t row, std::uint32_t column, std::string_view text) {
    if (text.empty()) return;
    if (texts_.size() + text.size() >= max_text_) throw TooLarge{};
    const bool follows = !runs_.empty() && runs_.back().row == row && runs_.back().last + 1 == column;
    if (follows)
        texts_ += '\t';
    else
        runs_.push_back({row, column, column, static_cast<std::uint32_t>(texts_.size()), 0});
    texts_ += text;
    runs_.back().last = column;
    runs_.back().end = static_cast<std::uint32_t>(texts_.size());
}

void Sheet::append_to(std::string& text, std::uint64_t& cells_left) {
    if (runs_.empty()) return;
    const auto position = [](const Run& run) { return std::pair{run.row, run.first}; };
    if (!std::ranges::is_sorted(runs_, {}, position)) std::ranges::stable_sort(runs_, {}, position);
    const std::uint32_t left = std::ranges::min(runs_, {}, &Run::first).first;
    const std::uint32_t right = std::ranges::max(runs_, {}, &Run::last).last;
    std::uint32_t row = runs_.front().row;
    const std::uint64_t rectangle =
        (std::uint64_t{runs_.back().row} - row + 1) * (std::uint64_t{right} - left + 1);
    if (rectangle > cells_left || texts_.size() + rectangle > max_text_) throw TooLarge{};
    cells_left -= rectangle;
    text.reserve(text.size() + texts_.size() + rectangle);

    std::uint32_t column = left;
    bool is_used = false;  // whether the cell at `column` was written
    const auto end_row = [&] {
        text.append(right - column, '\t');
        text += '\n';
        column = left;
        is_used = false;
        ++row;
    };
    for (const Run& run : runs_) {
        while (row < run.row)
            end_row();
        if (run.first < column || (run.first == column && is_used)) continue;  // duplicate cell
        text.append(run.first - column, '\t');
        text.append(texts_, run.begin, run.end - run.begin);
        column = run.last;
        is_used = true;
    }
    end_row();
}

std::string number_text(double value) {
    constexpr double max_exact = 9007199254740992;  // 2^53
    const bool is_exact = std::abs(value) <= max_exact || !std::isfinite(value);
    char digits[400];
    const auto end = std::to_chars(std::begin(digits), std::end(digits), value,
                                   is_exact ? std::chars_format::fixed : std::chars_format::scientific);
    std::string text{digits, end.ptr};
    if (is_exact) return text;
    // Writes the shortest digits that identify the value, then zeros. Otherwise 1e23 would become
    // 99999999999999991611392.
    const std::size_t exponent = text.find('e');
    const std::size_t length = std::stoul(text.substr(exponent + 2)) + (value < 0 ? 2 : 1);
    text.resize(exponent);
    std::erase(text, '.');
    text.resize(std::max(length, text.size()), '0');
    return text;
}

// Spreadsheets treat 1900 as a leap year, so serial numbers before February 29, 1900 are one day behind.
std::string date_text(double serial, bool from_1904) {
    using namespace std::chrono;
    constexpr double max_serial = 2'958'466;  // the first day of the year 10000
    double days_passed = serial + (from_1904 ? 1462 : 0);
    if (days_passed < 60) days_passed += 1;
    if (!(std::abs(days_passed) < max_serial)) return number_text(serial);
    constexpr sys_days epoch = year{1899} / 12 / 30;
    const sys_time<milliseconds> time = epoch + milliseconds{std::llround(days_passed * 86'400'000)};
    const sys_days day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock{time - day};
    if (int{date.year()} < 0 || int{date.year()} > 9999) return number_text(serial);
    std::string text = fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}", int{date.year()},
                                   unsigned{date.month()}, unsigned{date.day()}, clock.hours().count(),
                                   clock.minutes().count(), clock.seconds().count());
    if (clock.subseconds().count() != 0) text += fmt::format(".{:03}", clock.subseconds().count());
    return text;
}

std::string_view error_text(unsigned code) {
    switch (code) {
        case 0x00:
            return "#NULL!";
        case 0x07:
            return "#DIV/0!";
        case 0x0F:
            return "#VALUE!";
        case 0x17:
            return "#REF!";
        case 0x1D:
            return "#NAME?";
        case 0x24:
            return "#NUM!";
        case 0x2A:
            return "#N/A";
        case 0x2B:
            return "#DATA!";
        default:
            return "#ERROR!";
    }
}

bool is_date_format(unsigned id) {
    return (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 47) ||
           (id >= 50 && id <= 58);
}

bool is_date_format(std::string_view format) {
    for (std::size_t i = 0; i < format.size(); ++i) {
        const char c = format[i];
        if (c == ';') return false;  // what follows is for negative numbers
        if (c == '\\' || c == '_' || c == '*') {
            ++i;
        } else if (c == '"') {
            i = std::min(format.find('"', i + 1), format.size());
        } else if (c == '[') {  // a color, a condition, a locale, or hours beyond 24
            const std::size_t end = std::min(format.find(']', i), format.size());
            const std::string_view inside = format.substr(i + 1, end - i - 1);
            if (!inside.empty() && inside.find_first_not_of("hHmMsS") == std::string_view::npos) return true;
            i = end;
        } else if (format.substr(i).starts_with("General")) {
            i += 6;
        } else if (std::string_view{"dDmMyYhHsS"}.find(c) != std::string_view::npos) {
            return true;
        }
    }
    return false;
}

}  // namespace attachments
