#include "promotion/utc_offset.h"

#include "base/local_time.h"
#include "base/time.h"
#include "store/records.h"

namespace promotion {

namespace {

constexpr const char* setting_id = "local-time";

bool is_valid_offset(std::int64_t minutes) {
    constexpr std::int64_t max_offset = 14 * 60;
    return minutes >= -max_offset && minutes <= max_offset;
}

std::optional<int> load_stored_offset(store::Connection& db) {
    const store::Record setting = store::load_record(db, store::Table::settings, setting_id);
    const Json& stored = setting ? base::member(*setting, "utcOffsetMinutes") : Json();
    if (!stored.is_number_integer() || !is_valid_offset(stored.get<std::int64_t>())) return std::nullopt;
    return stored.get<int>();
}

}  // namespace

int utc_offset_minutes(store::Connection& db) {
    const std::optional<int> stored = load_stored_offset(db);
    return stored ? *stored : system_utc_offset_minutes();
}

int system_utc_offset_minutes() {
    const std::int64_t now = base::now_seconds();
    return static_cast<int>((base::TimeZone{}.local(now).time_since_epoch().count() - now) / 60);
}

void set_utc_offset_minutes(store::Connection& db, std::int64_t minutes) {
    if (!is_valid_offset(minutes) || load_stored_offset(db) == minutes) return;
    store::force_save_record(db, store::Table::settings, {{"id", setting_id}, {"utcOffsetMinutes", minutes}});
}

std::int64_t local_to_unix_seconds(store::Connection& db, std::chrono::local_seconds time) {
    const int minutes = utc_offset_minutes(db);
    if (minutes == system_utc_offset_minutes()) {
        const std::vector<std::int64_t> instants = base::TimeZone{}.instants(time);
        if (!instants.empty()) return instants.front();
    }
    return time.time_since_epoch().count() - std::int64_t{minutes} * 60;
}

}  // namespace promotion
