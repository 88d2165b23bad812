#include "knowledge/feeds/name_day.h"

#include <algorithm>

#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/feeds/service_cache.h"
#include "net/hosts.h"

namespace feeds {

namespace {

constexpr std::string_view countries[] = {"at", "bg", "cz", "de", "dk", "ee", "es", "fi", "fr", "gr",
                                          "hr", "hu", "it", "lt", "lv", "pl", "ru", "se", "sk", "us"};

bool is_time_zone(std::string_view name) {
    return !name.empty() && name.size() <= 40 && std::ranges::all_of(name, [](char c) {
        return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') ||
               std::string_view{"+-/_"}.find(c) != std::string_view::npos;
    });
}

// Returns the names of all countries.
Json fetch_names(const std::string& time_zone) {
    const std::string url = std::string{net::service_origin("name-day")} +
                            "/api/V2/today?country=cz&timezone=" + base::replace_all(time_zone, "/", "%2F");
    return base::member(parse_response(query_service(url, "Name day service unavailable")), "data");
}

// Returns a cache key with the date, so that yesterday's names are never shown, even if the service fails.
std::string cache_key(const std::string& time_zone) {
    const auto clock = base::TimeZone::named(time_zone).value_or(base::TimeZone{}).local(base::now_seconds());
    const auto day = std::chrono::floor<std::chrono::days>(clock).time_since_epoch().count();
    return "nameday:" + time_zone + ':' + std::to_string(day);
}

bool is_czech_holiday(std::string_view names) {
    return names.starts_with("Den ") || names.find("svátek") != std::string_view::npos ||
           base::words(names).size() >= 5;
}

}  // namespace

Json name_day(const std::string& country, const std::string& time_zone) {
    if (std::ranges::count(countries, country) == 0 || !is_time_zone(time_zone)) return {{"error", "off"}};
    const Json names = cached_response(cache_key(time_zone), std::chrono::minutes{5},
                                       [&] { return fetch_names(time_zone); });
    const std::string_view today = base::trim(base::text(names, country));
    if (today.empty() || today.size() >= 200 || today == "n/a") return {{"error", "none"}};
    Json found{
        {"names", today}, {"holiday", country == "cz" && is_czech_holiday(today)}, {"country", country}};
    if (base::flag(names, "stale")) found["stale"] = true;
    return found;
}

}  // namespace feeds
