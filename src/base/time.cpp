#include "base/time.h"

#include <atomic>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

#include "base/numbers.h"

namespace base {

namespace {

std::atomic<std::int64_t> test_milliseconds{-1};

std::chrono::year_month_day day_of(std::int64_t seconds) {
    return std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds{std::chrono::seconds{seconds}});
}

std::int64_t second_of_day(std::int64_t seconds) {
    return ((seconds % 86400) + 86400) % 86400;
}

// Removes exactly `digits` decimal digits from the front and returns their value.
std::optional<int> consume_number(std::string_view& text, std::size_t digits) {
    if (text.size() < digits) return std::nullopt;
    int value = 0;
    for (std::size_t i = 0; i < digits; ++i) {
        if (text[i] < '0' || text[i] > '9') return std::nullopt;
        value = value * 10 + (text[i] - '0');
    }
    text.remove_prefix(digits);
    return value;
}

bool consume(std::string_view& text, std::string_view any_of) {
    if (text.empty() || any_of.find(text.front()) == std::string_view::npos) return false;
    text.remove_prefix(1);
    return true;
}

// Removes a UTC offset, "Z" or "+02:00", from the front and returns it in seconds.
std::optional<int> consume_offset(std::string_view& text) {
    if (consume(text, "Zz")) return 0;
    const bool west = text.starts_with('-');
    if (!consume(text, "+-")) return std::nullopt;
    const auto hours = consume_number(text, 2);
    if (!hours || *hours > 23 || !consume(text, ":")) return std::nullopt;
    const auto minutes = consume_number(text, 2);
    if (!minutes || *minutes > 59) return std::nullopt;
    const int offset = (*hours * 60 + *minutes) * 60;
    return west ? -offset : offset;
}

}  // namespace

std::int64_t now_milliseconds() {
    const std::int64_t test = test_milliseconds;
    if (test >= 0) return test;
    const auto since = std::chrono::system_clock::now().time_since_epoch();
    return std::max<std::int64_t>(0, std::chrono::duration_cast<std::chrono::milliseconds>(since).count());
}

std::int64_t now_seconds() {
    return now_milliseconds() / 1000;
}

TestClock::TestClock(std::int64_t seconds) {
    test_milliseconds = seconds * 1000;
}
TestClock::~TestClock() {
    test_milliseconds = -1;
}
void TestClock::advance(std::int64_t seconds) {
    test_milliseconds += seconds * 1000;
}

std::optional<std::int64_t> parse_date_time(std::string_view text) {
    using namespace std::chrono;
    const auto y = consume_number(text, 4);
    if (!y || !consume(text, "-")) return std::nullopt;
    const auto m = consume_number(text, 2);
    if (!m || !consume(text, "-")) return std::nullopt;
    const auto d = consume_number(text, 2);
    if (!d || !consume(text, "Tt ")) return std::nullopt;
    const year_month_day date{year{*y}, month{static_cast<unsigned>(*m)}, day{static_cast<unsigned>(*d)}};
    const auto hours = consume_number(text, 2);
    if (!date.ok() || !hours || *hours > 23 || !consume(text, ":")) return std::nullopt;
    const auto minutes = consume_number(text, 2);
    if (!minutes || *minutes > 59 || !consume(text, ":")) return std::nullopt;
    const auto seconds = consume_number(text, 2);
    if (!seconds || *seconds > 60) return std::nullopt;
    if (consume(text, ".")) {
        if (!consume_number(text, 1)) return std::nullopt;
        while (consume(text, "0123456789")) {
        }
    }
    const auto offset = consume_offset(text);
    if (!offset || !text.empty()) return std::nullopt;
    const std::int64_t midnight = sys_days{date}.time_since_epoch().count() * 86400LL;
    return midnight + *hours * 3600 + *minutes * 60 + std::min(*seconds, 59) - *offset;
}

double json_seconds(const nlohmann::json& value) {
    if (value.is_number()) return value.get<double>();
    if (!value.is_string()) return 0;
    return static_cast<double>(parse_date_time(value.get_ref<const std::string&>()).value_or(0));
}

std::optional<int> parse_clock_time(std::string_view text) {
    const std::size_t colon = text.find(':');
    if (text.size() != 5 || colon == std::string_view::npos) return std::nullopt;
    const auto hours = parse_number<unsigned>(text.substr(0, colon));
    const auto minutes = parse_number<unsigned>(text.substr(colon + 1));
    if (!hours || !minutes || *hours > 23 || *minutes > 59) return std::nullopt;
    return static_cast<int>(*hours * 60 + *minutes);
}

std::string utc_date(std::int64_t seconds) {
    const auto date = day_of(seconds);
    return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()));
}

std::string utc_date_time(std::int64_t seconds) {
    const std::int64_t rest = second_of_day(seconds);
    return fmt::format("{} {:02}:{:02}", utc_date(seconds), rest / 3600, rest / 60 % 60);
}

}  // namespace base
