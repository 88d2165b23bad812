#include "promotion/clock.h"

#include "base/local_time.h"
#include "base/time.h"
#include "store/records.h"

namespace promotion {

int minutes_from_utc(store::Connection& db) {
    constexpr std::int64_t farthest = 14 * 60;
    const store::Record setting = store::load_record(db, store::Table::settings, "local-time");
    const Json& set = setting ? base::member(*setting, "utcOffsetMinutes") : Json();
    if (set.is_number_integer() && set >= -farthest && set <= farthest) return set.get<int>();
    const std::int64_t now = base::now_seconds();
    return static_cast<int>((base::Zone{}.local(now).time_since_epoch().count() - now) / 60);
}

}  // namespace promotion
