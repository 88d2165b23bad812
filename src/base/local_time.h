#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// A time zone. std::chrono::floor<std::chrono::days> turns its local times into days and weekdays.
class TimeZone {
  public:
    TimeZone();  // the computer's current time zone
    // Returns the zone with this exact name in the time zone database, such as "Europe/Prague".
    static std::optional<TimeZone> named(std::string_view name);

    std::chrono::local_seconds local(std::int64_t seconds) const;  // seconds since 1970

    // Returns the instants at which local clocks show this time, earliest first: none if a clock change skips
    // it, two if one repeats it.
    std::vector<std::int64_t> instants(std::chrono::local_seconds local) const;

    std::int64_t start_of_day(std::chrono::local_days day) const;  // not always midnight

  private:
    const void* named_ = nullptr;
};

// Returns the date in the computer's time zone, such as "2024-01-31".
std::string local_date(std::int64_t seconds);

}  // namespace base
