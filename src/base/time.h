#pragma once

#include <chrono>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace base {

// Every "now" of the program comes from here, so that tests can set it.
std::int64_t now_seconds();  // since 1970, 0 for a clock before that
std::int64_t now_milliseconds();

class TestClock {  // while one lives, the time stands still at what it was given
  public:
    explicit TestClock(std::int64_t seconds);
    ~TestClock();
    TestClock(const TestClock&) = delete;
    void advance(std::int64_t seconds);
};

// "2024-01-01T00:00:00.9+02:00": the date, "T", "t" or a space, the time, an optional fraction, an offset.
std::optional<std::int64_t> read_date_time(std::string_view text);

// A record's time, given as a number or as a date text; 0 for anything else.
double json_seconds(const nlohmann::json& value);

// "09:30" as minutes after midnight.
std::optional<int> read_clock_time(std::string_view text);

std::string utc_date_time(std::int64_t seconds);  // "2024-01-31 09:05"
std::string utc_date(std::int64_t seconds);       // "2024-01-31"

}  // namespace base
