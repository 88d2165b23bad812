#include "promotion/clock.h"

#include "base/local_time.h"
#include "base/time.h"
#include "store/records.h"

namespace promotion {

namespace {

constexpr const char* row = "local-time";

bool is_possible(std::int64_t minutes) {
    constexpr std::int64_t farthest = 14 * 60;
    return minutes >= -farthest && minutes <= farthest;
}

std::optional<int> set_minutes(store::Connection& db) {
    const store::Record setting = store::load_record(db, store::Table::settings, row);
    const Json& set = setting ? base::member(*setting, "utcOffsetMinutes") : Json();
    if (!set.is_number_integer() || !is_possible(set.get<std::int64_t>())) return std::nullopt;
    return set.get<int>();
}

}  // namespace

int minutes_from_utc(store::Connection& db) {
    const std::optional<int> set = set_minutes(db);
    return set ? *set : minutes_from_utc_here();
}

int minutes_from_utc_here() {
    const std::int64_t now = base::now_seconds();
    return static_cast<int>((base::Zone{}.local(now).time_since_epoch().count() - now) / 60);
}

void set_minutes_from_utc(store::Connection& db, std::int64_t minutes) {
    if (!is_possible(minutes) || set_minutes(db) == minutes) return;
    store::save_anew(db, store::Table::settings, {{"id", row}, {"utcOffsetMinutes", minutes}});
}

std::int64_t seconds_at(store::Connection& db, std::chrono::local_seconds time) {
    const int minutes = minutes_from_utc(db);
    if (minutes == minutes_from_utc_here()) {
        const std::vector<std::int64_t> instants = base::Zone{}.instants(time);
        if (!instants.empty()) return instants.front();
    }
    return time.time_since_epoch().count() - std::int64_t{minutes} * 60;
}

}  // namespace promotion
