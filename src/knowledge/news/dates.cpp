#include "knowledge/news/dates.h"

#include <algorithm>
#include <charconv>
#include <chrono>

#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"

namespace news {

namespace {

constexpr std::string_view weekdays[] = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};
constexpr std::string_view months[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                       "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr std::pair<std::string_view, int> zones[] = {
    {"ut", 0},   {"gmt", 0},  {"z", 0},    {"est", -5}, {"edt", -4}, {"cst", -6}, {"cdt", -5}, {"mst", -7},
    {"mdt", -6}, {"pst", -8}, {"pdt", -7}, {"mest", 2}, {"cest", 2}, {"bst", 1},  {"eest", 3}, {"west", 1}};

// Zone names that don't tell whether daylight saving time applies, and a place with that zone.
constexpr std::pair<std::string_view, std::string_view> region_zones[] = {
    {"et", "America/New_York"},    {"ct", "America/Chicago"}, {"mt", "America/Denver"},
    {"pt", "America/Los_Angeles"}, {"met", "Europe/Paris"},   {"cet", "Europe/Paris"},
    {"eet", "Europe/Helsinki"},    {"wet", "Europe/Lisbon"}};

std::optional<int> number(std::string_view text, std::size_t max_digits) {
    int value = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
    const bool is_valid =
        error == std::errc{} && end == text.end() && text.size() <= max_digits && value >= 0;
    return is_valid ? std::optional{value} : std::nullopt;
}

// Parses "+0200" or "+02:00" to seconds.
std::optional<int> parse_offset(std::string_view text) {
    if (!text.starts_with('+') && !text.starts_with('-')) return std::nullopt;
    const std::string digits = base::replace_all(std::string{text.substr(1)}, ":", "");
    const auto value = digits.size() == 4 ? number(digits, 4) : std::nullopt;
    if (!value || *value % 100 > 59) return std::nullopt;
    const int offset = (*value / 100 * 60 + *value % 100) * 60;
    return text.starts_with('-') ? -offset : offset;
}

std::optional<int> parse_zone(std::string_view text) {
    for (const auto& [name, hours] : zones) {
        if (text == name) return hours * 3600;
    }
    return parse_offset(text);
}

std::optional<std::int64_t> to_utc(std::int64_t written, std::string_view zone) {
    for (const auto& [name, zone_name] : region_zones) {
        if (zone != name) continue;
        const auto there = base::TimeZone::named(zone_name);
        const auto moments = there
                                 ? there->instants(std::chrono::local_seconds{std::chrono::seconds{written}})
                                 : std::vector<std::int64_t>{};
        return moments.empty() ? std::nullopt : std::optional{moments.front()};
    }
    const auto offset = parse_zone(zone);
    return offset ? std::optional{written - *offset} : std::nullopt;
}

std::optional<int> parse_time(std::string_view text) {
    const std::vector<std::string_view> parts = base::split(text, ':');
    if (parts.size() < 2 || parts.size() > 3) return std::nullopt;
    const auto hours = number(parts[0], 2);
    const auto minutes = number(parts[1], 2);
    const auto seconds = parts.size() == 3 ? number(parts[2], 2) : 0;
    if (!hours || !minutes || !seconds || *hours > 23 || *minutes > 59 || *seconds > 60) return std::nullopt;
    return *hours * 3600 + *minutes * 60 + std::min(*seconds, 59);
}

int full_year(int year, std::size_t digits) {
    if (digits == 2) return year + (year < 50 ? 2000 : 1900);
    return digits == 3 ? year + 1900 : year;
}

// Parses a date in the format of email headers.
std::optional<std::int64_t> parse_mail_date(std::string_view text) {
    const std::string lower = base::ascii_lower(text.substr(0, text.find('(')));
    std::string_view rest = base::trim(lower);
    std::optional<long> weekday;
    if (const std::size_t comma = rest.find(','); comma != std::string_view::npos) {
        const auto* const found = std::ranges::find(weekdays, base::trim(rest.substr(0, comma)));
        if (found == std::end(weekdays)) return std::nullopt;
        weekday = found - std::begin(weekdays);
        rest.remove_prefix(comma + 1);
    }
    const std::vector<std::string_view> words = base::words(rest);
    if (words.size() != 5) return std::nullopt;
    const auto day = number(words[0], 2);
    const auto* const month = std::ranges::find(months, words[1]);
    const auto year = words[2].size() >= 2 ? number(words[2], 4) : std::nullopt;
    const auto time = parse_time(words[3]);
    if (!day || month == std::end(months) || !year || !time) return std::nullopt;

    const std::chrono::year_month_day date{
        std::chrono::year{full_year(*year, words[2].size())},
        std::chrono::month{static_cast<unsigned>(month - std::begin(months) + 1)},
        std::chrono::day{static_cast<unsigned>(*day)}};
    if (!date.ok()) return std::nullopt;
    const std::chrono::sys_days midnight{date};
    if (weekday && *weekday != std::chrono::weekday{midnight}.c_encoding()) return std::nullopt;
    return to_utc(midnight.time_since_epoch().count() * 86400LL + *time, words[4]);
}

// Adds the colon that base::parse_date_time() requires in the zone.
std::string with_colon(std::string_view text) {
    std::string date{text};
    const std::size_t sign = date.find_last_of("+-");
    if (sign != std::string::npos && sign > 10 && date.size() == sign + 5) date.insert(sign + 3, ":");
    return date;
}

}  // namespace

std::optional<std::int64_t> parse_feed_date(std::string_view text) {
    text = base::trim(text);
    if (const auto date = parse_mail_date(text)) return date;
    return base::parse_date_time(with_colon(text));
}

}  // namespace news
