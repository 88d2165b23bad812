#include "calendar/duration.h"

#include <initializer_list>

#include "base/numbers.h"

namespace calendar {

namespace {

using std::chrono::seconds;

constexpr std::chrono::days max_length{40'000};  // more than a lifetime

struct Unit {
    char name;
    seconds length;
};

// Adds up numbers with their units, each of which occurs at most once and in this order.
std::optional<seconds> sum_units(std::string_view text, std::initializer_list<Unit> units) {
    if (text.empty()) return std::nullopt;
    seconds sum{};
    const Unit* unit = units.begin();
    while (!text.empty()) {
        const std::size_t end = text.find_first_not_of("0123456789");
        const auto number = base::parse_number<std::int64_t>(text.substr(0, end));
        if (end == text.npos || !number || *number > seconds{max_length}.count()) return std::nullopt;
        while (unit != units.end() && unit->name != text[end])
            ++unit;
        if (unit == units.end()) return std::nullopt;
        sum += *number * unit++->length;
        text.remove_prefix(end + 1);
    }
    return sum <= max_length ? std::optional{sum} : std::nullopt;
}

}  // namespace

std::optional<Duration> Duration::parse(std::string_view text) {
    using namespace std::chrono;
    if (text.starts_with('+')) text.remove_prefix(1);
    if (!text.starts_with('P')) return std::nullopt;
    text.remove_prefix(1);
    const std::size_t separator = text.find('T');
    const bool has_time = separator != text.npos;
    const auto whole_days =
        has_time && separator == 0
            ? seconds{}
            : sum_units(text.substr(0, separator), {{'W', weeks{1}}, {'D', std::chrono::days{1}}});
    const auto time = has_time ? sum_units(text.substr(separator + 1),
                                           {{'H', hours{1}}, {'M', minutes{1}}, {'S', seconds{1}}})
                               : seconds{};
    if (!whole_days || !time) return std::nullopt;
    return Duration{floor<std::chrono::days>(*whole_days), *time};
}

}  // namespace calendar
