#include "accounts/reports.h"
#include "base/local_time.h"
#include "base/numbers.h"
#include "base/text.h"

namespace accounts {

namespace {

using namespace std::chrono;

// Splits the text at the last `mark` into the parts before and after it. Without a mark, the second part is
// the whole text.
std::pair<std::string_view, std::string_view> split_last(std::string_view text, std::string_view mark) {
    const std::size_t at = text.rfind(mark);
    if (at == std::string_view::npos) return {"", text};
    return {text.substr(0, at), text.substr(at + mark.size())};
}

// Parses a time such as "10:56pm" or "3am".
std::optional<seconds> read_time(std::string_view text) {
    const bool afternoon = text.ends_with("pm");
    if (!afternoon && !text.ends_with("am")) return std::nullopt;
    text.remove_suffix(2);
    const std::size_t colon = std::min(text.find(':'), text.size());
    const auto hour = base::parse_number<unsigned>(text.substr(0, colon));
    const auto minute = colon == text.size() ? 0U : base::parse_number<unsigned>(text.substr(colon + 1));
    if (!hour || *hour < 1 || *hour > 12 || !minute || *minute > 59) return std::nullopt;
    return hours{*hour % 12 + (afternoon ? 12 : 0)} + minutes{*minute};
}

// Returns the dates that a text can mean. "Jan 3" is in this or the next year, "Jan 3, 2027" is exact, and an
// empty text is today or tomorrow.
std::vector<local_days> read_dates(std::string_view text, local_days today) {
    if (text.empty()) return {today, today + days{1}};
    constexpr std::string_view months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const auto [with_year, last] = split_last(text, ", ");
    const std::string_view date = with_year.empty() ? text : with_year;
    const std::size_t space = std::min(date.find(' '), date.size());
    const auto month = std::ranges::find(months, date.substr(0, space));
    const auto day = base::parse_number<unsigned>(date.substr(std::min(space + 1, date.size())));
    if (month == std::end(months) || !day) return {};

    const int this_year = static_cast<int>(year_month_day{today}.year());
    std::vector<int> years{this_year, this_year + 1};
    if (!with_year.empty()) {
        const auto year_number = base::parse_number<int>(last);
        if (!year_number) return {};
        years = {*year_number};
    }
    std::vector<local_days> dates;
    for (const int year : years) {
        const year_month_day found{std::chrono::year{year},
                                   std::chrono::month{static_cast<unsigned>(month - months) + 1},
                                   std::chrono::day{*day}};
        if (found.ok()) dates.emplace_back(found);
    }
    return dates;
}

// Parses the time in a text such as "resets Jan 3, 2027, 8:09pm (UTC)". Returns nullopt unless it is between
// `now` and `latest`.
std::optional<std::int64_t> read_reset(std::string_view text, std::int64_t now, std::int64_t latest) {
    constexpr std::string_view word = "resets ";
    const std::size_t begin = text.find(word);
    if (begin == std::string_view::npos || now < 0) return std::nullopt;
    const auto [when, zone_name] = split_last(base::trim(text.substr(begin + word.size())), " (");
    if (!zone_name.ends_with(')')) return std::nullopt;
    const auto zone = base::TimeZone::named(zone_name.substr(0, zone_name.size() - 1));
    if (!zone) return std::nullopt;

    const auto [date, clock] = split_last(when, ", ");
    const auto time = read_time(clock);
    if (!time) return std::nullopt;
    for (const local_days day : read_dates(date, floor<days>(zone->local(now)))) {
        for (const std::int64_t instant : zone->instants(day + *time)) {
            if (instant >= now && instant <= latest) return instant;
        }
    }
    return std::nullopt;
}

}  // namespace

Json parse_usage_limit_line(std::string_view text, std::int64_t now, std::string_view label,
                            std::int64_t minutes) {
    for (const std::string_view line : base::lines(text)) {
        if (!line.starts_with(label)) continue;
        const std::string_view value = base::trim(line.substr(label.size()));
        constexpr std::string_view used = "% used";
        const std::size_t end = value.find(used);
        if (end == std::string_view::npos) return nullptr;
        const auto percent = base::parse_number<double>(base::trim(value.substr(0, end)));
        if (!percent || !(*percent >= 0 && *percent <= 100)) return nullptr;
        // The program rounds, so a window may seem to last a little longer than it can.
        const auto reset = read_reset(value.substr(end + used.size()), now, now + minutes * 60 + 3600);
        return {{"usedPercent", *percent},
                {"resetsAt", reset ? Json(*reset) : Json{}},
                {"windowDurationMins", minutes}};
    }
    return nullptr;
}

bool is_local_usage(const Json& answer) {
    const Json& turns = base::member(answer, "num_turns");
    const Json& cost = base::member(answer, "total_cost_usd");
    return base::text_equals(answer, "local_command", "usage") && turns.is_number() && turns == 0 &&
           cost.is_number() && cost == 0 && base::member(answer, "is_error") == false;
}

}  // namespace accounts
