#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// What the clocks of a place show. Days and weekdays come from it by std::chrono::floor<std::chrono::days>.
class Zone {
  public:
    Zone();  // this computer's, as it is set at this moment
    // By its exact name in the time-zone database, such as "Europe/Prague".
    static std::optional<Zone> named(std::string_view name);

    std::chrono::local_seconds local(std::int64_t seconds) const;  // since 1970

    // When its clocks show that time, earliest first: never where a change skips it, twice where one repeats
    // it.
    std::vector<std::int64_t> instants(std::chrono::local_seconds local) const;

    std::int64_t begin_of(std::chrono::local_days day) const;  // not always at midnight

  private:
    const void* named_ = nullptr;
};

// "2024-01-31", as a calendar on this computer shows it.
std::string local_date(std::int64_t seconds);

}  // namespace base
