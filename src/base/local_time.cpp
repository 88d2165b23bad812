#include "base/local_time.h"

#include <algorithm>
#include <ctime>
#include <date/tz.h>

#include "base/time.h"

namespace base {

TimeZone::TimeZone() {
    ::tzset();
}

std::optional<TimeZone> TimeZone::named(std::string_view name) {
    if (name == "localtime") return std::nullopt;  // a file for the C library, not a zone
    try {
        TimeZone zone;
        zone.named_ = date::locate_zone(name);
        return zone;
    } catch (const std::runtime_error&) {
        return std::nullopt;
    }
}

std::chrono::local_seconds TimeZone::local(std::int64_t seconds) const {
    const std::chrono::seconds since{seconds};
    if (named_) {
        const auto* const zone = static_cast<const date::time_zone*>(named_);
        return std::chrono::local_seconds{zone->to_local(date::sys_seconds{since}).time_since_epoch()};
    }
    std::tm parts{};
    const std::time_t time = seconds;
    ::localtime_r(&time, &parts);
    return std::chrono::local_seconds{since + std::chrono::seconds{parts.tm_gmtoff}};
}

std::vector<std::int64_t> TimeZone::instants(std::chrono::local_seconds local) const {
    const std::int64_t shown = local.time_since_epoch().count();
    constexpr std::int64_t day = 86400;
    std::vector<std::int64_t> found;
    // Tries the UTC offsets before and after a possible clock change near this time.
    for (const std::int64_t near : {shown - day, shown + day}) {
        const std::int64_t offset = this->local(near).time_since_epoch().count() - near;
        const std::int64_t instant = shown - offset;
        if (this->local(instant) == local && std::ranges::count(found, instant) == 0)
            found.push_back(instant);
    }
    std::ranges::sort(found);
    return found;
}

std::int64_t TimeZone::start_of_day(std::chrono::local_days day) const {
    constexpr std::chrono::minutes step{15};
    for (std::chrono::minutes after{0}; after < std::chrono::days{1}; after += step) {
        const std::vector<std::int64_t> found = instants(day + after);
        if (!found.empty()) return found.front();
    }
    return day.time_since_epoch().count() * 86'400LL;
}

std::string local_date(std::int64_t seconds) {
    return utc_date(TimeZone{}.local(seconds).time_since_epoch().count());
}

}  // namespace base
