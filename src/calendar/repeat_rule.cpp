#include "calendar/repeat_rule.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace calendar {

using namespace std::chrono;

namespace {

// Limit for rules with a count, which have to be evaluated from their first day.
constexpr days max_counted_days{40'000};
constexpr std::int64_t max_interval = 7'400;

std::vector<int> parse_numbers(std::string_view list) {
    std::vector<int> numbers;
    for (const std::string_view item : base::split(list, ','))
        if (const auto number = base::parse_number<int>(item)) numbers.push_back(*number);
    return numbers;
}

bool contains(const std::vector<int>& list, std::int64_t value) {
    return std::ranges::find(list, value) != list.end();
}

int weekday_of(Day day) {
    return static_cast<int>(weekday{day}.iso_encoding()) - 1;
}

std::optional<int> parse_weekday(std::string_view name) {
    constexpr std::string_view names[] = {"MO", "TU", "WE", "TH", "FR", "SA", "SU"};
    const auto* const found = std::ranges::find(names, name);
    if (found == std::end(names)) return std::nullopt;
    return static_cast<int>(found - std::begin(names));
}

year_month month_of(Day day) {
    const year_month_day date{day};
    return date.year() / date.month();
}

Window month_around(Day day) {
    const year_month month = month_of(day);
    return {month / 1, Day{(month + months{1}) / 1} - days{1}};
}

Window year_around(Day day) {
    const year year = year_month_day{day}.year();
    return {year / 1 / 1, year / 12 / 31};
}

}  // namespace

std::optional<Day> parse_day(std::string_view text) {
    if (text.size() < 8) return std::nullopt;
    int digits = 0;
    for (const char c : text.substr(0, 8)) {
        if (c < '0' || c > '9') return std::nullopt;
        digits = digits * 10 + (c - '0');
    }
    const year_month_day date{year{digits / 10'000}, month{static_cast<unsigned>(digits / 100 % 100)},
                              day{static_cast<unsigned>(digits % 100)}};
    return date.ok() ? std::optional{Day{date}} : std::nullopt;
}

std::optional<RepeatRule> RepeatRule::parse(std::string_view text, Day start) {
    RepeatRule rule;
    rule.start_ = start;
    for (const std::string_view part : base::split(text, ';')) {
        const std::size_t equals = std::min(part.find('='), part.size());
        if (!rule.parse_part(part.substr(0, equals), part.substr(std::min(equals + 1, part.size()))))
            return std::nullopt;
    }
    if (!rule.frequency_) return std::nullopt;
    rule.fill_defaults();
    return rule;
}

bool RepeatRule::parse_part(std::string_view name, std::string_view value) {
    if (name == "FREQ") {
        constexpr std::string_view names[] = {"DAILY", "WEEKLY", "MONTHLY", "YEARLY"};
        const auto* const found = std::ranges::find(names, value);
        if (found == std::end(names)) return false;
        frequency_ = static_cast<Frequency>(found - std::begin(names));
    } else if (name == "INTERVAL") {
        const auto interval = base::parse_number<std::int64_t>(value).value_or(1);
        interval_ = static_cast<int>(std::clamp<std::int64_t>(interval, 1, max_interval));
    } else if (name == "COUNT") {
        count_ = base::parse_number<unsigned>(value);
    } else if (name == "UNTIL") {
        until_ = parse_day(value).value_or(until_);
    } else if (name == "WKST") {
        week_start_ = parse_weekday(value).value_or(0);
    } else if (name == "BYMONTH") {
        months_ = parse_numbers(value);
    } else if (name == "BYMONTHDAY") {
        days_ = parse_numbers(value);
    } else if (name == "BYSETPOS") {
        set_positions_ = parse_numbers(value);
    } else if (name == "BYDAY") {
        for (const std::string_view item : base::split(value, ',')) {
            const std::size_t ordinal = std::max<std::size_t>(item.size(), 2) - 2;
            if (const auto day = parse_weekday(item.substr(ordinal)))
                weekdays_.push_back({base::parse_number<int>(item.substr(0, ordinal)).value_or(0), *day});
        }
    } else {
        return !name.starts_with("BY");
    }
    return true;
}

// Fills in missing parts of the recurrence rule from its start date.
void RepeatRule::fill_defaults() {
    if (frequency_ == weekly)  // some programs write ordinals in weekly rules, too
        for (Weekday& one : weekdays_)
            one.ordinal = 0;
    if (!weekdays_.empty() || !days_.empty() || frequency_ == daily) return;
    const year_month_day date{start_};
    if (frequency_ == weekly) {
        weekdays_ = {{0, weekday_of(start_)}};
        return;
    }
    days_ = {static_cast<int>(static_cast<unsigned>(date.day()))};
    if (frequency_ == yearly && months_.empty())
        months_ = {static_cast<int>(static_cast<unsigned>(date.month()))};
}

Day RepeatRule::first_of_week(Day day) const {
    return day - days{(weekday_of(day) - week_start_ + 7) % 7};
}

Window RepeatRule::period(int number) const {
    const int steps = number * interval_;
    switch (*frequency_) {
        case daily:
            return {start_ + days{steps}, start_ + days{steps}};
        case weekly:
            return {first_of_week(start_) + days{7 * steps}, first_of_week(start_) + days{7 * steps + 6}};
        case monthly:
            return month_around((month_of(start_) + months{steps}) / 1);
        case yearly:
            break;
    }
    return year_around((month_of(start_) + years{steps}) / 1);
}

// Returns the number of the last period that begins by that day.
int RepeatRule::period_of(Day day) const {
    const auto steps = [&]() -> std::int64_t {
        switch (*frequency_) {
            case daily:
                return (day - start_).count();
            case weekly:
                return (first_of_week(day) - first_of_week(start_)).count() / 7;
            case monthly:
                return (month_of(day) - month_of(start_)).count();
            case yearly:
                break;
        }
        return (month_of(day).year() - month_of(start_).year()).count();
    }();
    return static_cast<int>(steps) / interval_;
}

// Counts within the month, or within the year for a yearly rule without months.
bool RepeatRule::has_ordinal(Day day, int ordinal) const {
    const bool counts_in_year = frequency_ == yearly && months_.empty();
    const Window within = counts_in_year ? year_around(day) : month_around(day);
    return ordinal == (day - within.first).count() / 7 + 1 || -ordinal == (within.last - day).count() / 7 + 1;
}

bool RepeatRule::has_weekday(Day day) const {
    const int weekday = weekday_of(day);
    return std::ranges::any_of(weekdays_, [&](const Weekday& one) {
        return one.day == weekday && (one.ordinal == 0 || has_ordinal(day, one.ordinal));
    });
}

bool RepeatRule::matches(Day day) const {
    if (!weekdays_.empty() && !has_weekday(day)) return false;
    if (months_.empty() && days_.empty()) return true;
    const year_month_day date{day};
    if (!months_.empty() && !contains(months_, static_cast<unsigned>(date.month()))) return false;
    return days_.empty() || contains(days_, static_cast<unsigned>(date.day())) ||
           contains(days_, (day - month_around(day).last).count() - 1);
}

std::vector<Day> RepeatRule::days_of(const Window& period) const {
    std::vector<Day> matching;
    for (Day day = period.first; day <= period.last; day += days{1})
        if (matches(day)) matching.push_back(day);
    if (set_positions_.empty()) return matching;
    std::vector<Day> chosen;
    const auto size = static_cast<int>(matching.size());
    for (int position = 0; position < size; ++position)
        if (contains(set_positions_, position + 1) || contains(set_positions_, position - size))
            chosen.push_back(matching[static_cast<std::size_t>(position)]);
    return chosen;
}

std::vector<Day> RepeatRule::days_in(const Window& window) const {
    std::vector<Day> found;
    Day last = std::min(window.last, until_);
    // There is at most one occurrence a day, so a larger count has no effect.
    const bool is_counted = count_ && *count_ <= (last - start_).count();
    if (is_counted) last = std::min(last, start_ + max_counted_days);
    if (last < start_ || last < window.first) return found;
    unsigned count = 0;
    for (int number = is_counted ? 0 : period_of(std::max(window.first, start_));; ++number) {
        const Window current = period(number);
        if (current.first > last) return found;
        for (const Day day : days_of(current)) {
            if (day < start_) continue;
            if (day > last || (is_counted && count++ >= *count_)) return found;
            if (day >= window.first) found.push_back(day);
        }
    }
}

}  // namespace calendar
