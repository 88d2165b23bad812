#pragma once

#include <chrono>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace base {

// Only these functions read the current time, so that tests can set it.
std::int64_t now_seconds();  // since 1970; 0 if the clock is set to an earlier time
std::int64_t now_milliseconds();

class TestClock {  // stops the clock at the given time while it exists
  public:
    explicit TestClock(std::int64_t seconds);
    ~TestClock();
    TestClock(const TestClock&) = delete;
    void advance(std::int64_t seconds);
};

// Parses a date and time with an offset, such as "2024-01-01T00:00:00.9+02:00" or "2024-01-01 00:00:00Z".
// Returns seconds since 1970.
std::optional<std::int64_t> parse_date_time(std::string_view text);

// Returns a record's time: a number unchanged, a date text in seconds since 1970, and 0 for anything else.
double json_seconds(const nlohmann::json& value);

// Parses a time such as "09:30". Returns minutes after midnight.
std::optional<int> parse_clock_time(std::string_view text);

std::string utc_date_time(std::int64_t seconds);  // "2024-01-31 09:05"
std::string utc_date(std::int64_t seconds);       // "2024-01-31"

}  // namespace base
