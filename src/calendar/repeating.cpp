#include "calendar/repeating.h"

#include <algorithm>
#include <bit>

#include "base/numbers.h"
#include "base/text.h"

namespace calendar {

using namespace std::chrono;

namespace {

constexpr int longest_interval = 7'400;

// What follows "KEY=" in a rule.
std::optional<std::string_view> find_rule_part(std::string_view rule, std::string_view key) {
    while (true) {
        const std::size_t end = rule.find(';');
        if (rule.starts_with(key)) return rule.substr(0, end).substr(key.size());
        if (end == std::string_view::npos) return std::nullopt;
        rule.remove_prefix(end + 1);
    }
}

template <class Use>
void each_item(std::string_view list, const Use& use) {
    while (true) {
        const std::size_t end = list.find(',');
        use(list.substr(0, end));
        if (end == std::string_view::npos) return;
        list.remove_prefix(end + 1);
    }
}

unsigned weekday_of(Day day) {
    return weekday{day}.iso_encoding() - 1;
}

std::optional<unsigned> read_weekday(std::string_view name) {
    constexpr std::string_view names[] = {"MO", "TU", "WE", "TH", "FR", "SA", "SU"};
    const auto found = std::ranges::find(names, name);
    if (found == std::end(names)) return std::nullopt;
    return static_cast<unsigned>(found - std::begin(names));
}

year_month_day date_of(Day day) {
    return year_month_day{day};
}

year_month month_of(Day day) {
    return date_of(day).year() / date_of(day).month();
}

unsigned length_of(year_month month) {
    return static_cast<unsigned>((month / std::chrono::last).day());
}

constexpr std::uint16_t ordinal_bit(std::int64_t ordinal) {
    return static_cast<std::uint16_t>(1U << (ordinal + 5));
}

}  // namespace

std::optional<Day> read_day(std::string_view text) {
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

std::optional<RepeatRule> RepeatRule::read(std::string_view text, Day start, int most_days) {
    constexpr std::string_view names[] = {"DAILY", "WEEKLY", "MONTHLY", "YEARLY"};
    const auto frequency = std::ranges::find(names, find_rule_part(text, "FREQ=").value_or(""));
    if (frequency == std::end(names) || text.find("BYSETPOS") != text.npos ||
        text.find("BYWEEKNO") != text.npos)
        return std::nullopt;
    RepeatRule rule;
    rule.start_ = start;
    rule.frequency_ = static_cast<Frequency>(frequency - std::begin(names));
    // More than the days that count is the same as once.
    rule.interval_ = std::clamp<std::int64_t>(
        base::read_number<std::int64_t>(find_rule_part(text, "INTERVAL=").value_or("")).value_or(1), 1,
        longest_interval);
    rule.count_ =
        base::read_number<std::uint64_t>(find_rule_part(text, "COUNT=").value_or("")).value_or(rule.endless);
    rule.last_ = start + days{most_days - 1};
    if (const auto until = read_day(find_rule_part(text, "UNTIL=").value_or("")))
        rule.last_ = std::min(rule.last_, *until);
    rule.by_weekday_ = rule.read_weekdays(find_rule_part(text, "BYDAY=").value_or(""));
    if (!rule.by_weekday_) rule.week_ = 1U << weekday_of(start);
    if (!rule.read_days_of_month(find_rule_part(text, "BYMONTHDAY=").value_or("")))
        rule.from_first_ = 1U << (static_cast<unsigned>(date_of(start).day()) - 1);
    return rule;
}

bool RepeatRule::knows(std::string_view text) {
    const auto has = [&](std::string_view part) { return find_rule_part(text, part).has_value(); };
    const bool is_every = !has("INTERVAL=") || find_rule_part(text, "INTERVAL=") == "1";
    const auto frequency = find_rule_part(text, "FREQ=").value_or("");
    for (const char* const part : {"BYMONTH=", "BYSETPOS=", "BYWEEKNO=", "BYYEARDAY=", "BYHOUR="})
        if (has(part)) return false;
    if (frequency == "WEEKLY")
        return !has("BYMONTHDAY=") && (is_every || find_rule_part(text, "WKST=").value_or("MO") == "MO");
    if (frequency == "MONTHLY") return !has("BYDAY=") || !has("BYMONTHDAY=");
    return !has("BYDAY=") && !has("BYMONTHDAY=");
}

bool RepeatRule::read_weekdays(std::string_view list) {
    each_item(list, [&](std::string_view item) {
        if (item.size() < 2) return;
        const auto weekday = read_weekday(item.substr(item.size() - 2));
        if (!weekday) return;
        week_ |= 1U << *weekday;
        const std::int64_t ordinal =
            base::read_number<std::int64_t>(item.substr(0, item.size() - 2)).value_or(0);
        if (ordinal >= -5 && ordinal <= 5) ordinals_[*weekday] |= ordinal_bit(ordinal);
    });
    return week_ != 0;
}

bool RepeatRule::read_days_of_month(std::string_view list) {
    bool names_any = false;
    each_item(list, [&](std::string_view item) {
        const auto day = base::read_number<std::int64_t>(item);
        if (!day) return;
        names_any = true;
        if (*day >= 1 && *day <= 31) from_first_ |= 1U << (*day - 1);
        if (*day <= -1 && *day >= -31) from_last_ |= 1U << (-*day - 1);
    });
    return names_any;
}

// Whether the event takes place on that day of a month that is as long as that.
bool RepeatRule::fits(unsigned day, unsigned weekday, unsigned length) const {
    if (!by_weekday_) return ((from_first_ >> (day - 1) | from_last_ >> (length - day)) & 1) != 0;
    const int from_first = static_cast<int>((day - 1) / 7 + 1);
    const int from_last = static_cast<int>((length - day) / 7 + 1);
    return (ordinals_[weekday] & (ordinal_bit(0) | ordinal_bit(from_first) | ordinal_bit(-from_last))) != 0;
}

std::uint32_t RepeatRule::days_of_month(year_month month) const {
    constexpr std::uint32_t known = 1U << 31;
    const unsigned length = length_of(month);
    const unsigned first = weekday_of(month / 1);
    std::uint32_t& found = months_[first * 4 + length - 28];
    if (found == 0) {
        found = known;
        for (unsigned day = 1; day <= length; ++day)
            if (fits(day, (first + day - 1) % 7, length)) found |= 1U << (day - 1);
    }
    return found & ~known;
}

RepeatRule::Period RepeatRule::period(std::int64_t number) const {
    const int steps = static_cast<int>(number * interval_);
    switch (frequency_) {
        case daily:
            return {start_ + days{steps}, 1};
        case weekly:
            return {start_ - days{weekday_of(start_)} + days{7 * steps}, week_};
        case monthly: {
            const year_month month = month_of(start_) + months{steps};
            return {month / 1, days_of_month(month)};
        }
        case yearly:
            break;
    }
    const year_month_day date = date_of(start_) + years{steps};
    return {date, date.ok() ? 1U : 0U};  // the 29th of February is not in every year
}

// The last one that begins by that day.
std::int64_t RepeatRule::period_of(Day day) const {
    switch (frequency_) {
        case daily:
            return (day - start_).count() / interval_;
        case weekly:
            return ((day - start_).count() + weekday_of(start_)) / 7 / interval_;
        case monthly:
            return (month_of(day) - month_of(start_)).count() / interval_;
        case yearly:
            break;
    }
    return (date_of(day).year() - date_of(start_).year()).count() / interval_;
}

// How often the event took place in the periods before that one.
std::uint64_t RepeatRule::count_before(std::int64_t number) const {
    if (number == 0) return 0;
    const Period first = period(0);
    const auto skipped = std::max<std::int64_t>((start_ - first.first).count(), 0);
    std::uint64_t count = std::popcount(first.days >> skipped);
    if (frequency_ == daily || frequency_ == weekly)
        return count + static_cast<std::uint64_t>(number - 1) * std::popcount(first.days);
    for (std::int64_t earlier = 1; earlier < number; ++earlier)
        count += std::popcount(period(earlier).days);
    return count;
}

std::vector<Day> RepeatRule::days_in(const Window& window) const {
    std::vector<Day> found;
    const Day last = std::min(window.last, last_);
    if (last < start_ || last < window.first) return found;
    std::int64_t number = period_of(std::max(window.first, start_));
    // It takes place once a day at most, so that a large count is never reached.
    const bool has_end = count_ <= static_cast<std::uint64_t>((last - start_).count());
    std::uint64_t count = has_end ? count_before(number) : 0;
    for (; count < count_; ++number) {
        const Period now = period(number);
        if (now.first > last) break;
        for (std::uint32_t left = now.days; left != 0; left &= left - 1) {
            const Day day = now.first + days{std::countr_zero(left)};
            if (day < start_) continue;
            if (day > last || count++ >= count_) return found;
            if (day >= window.first) found.push_back(day);
        }
    }
    return found;
}

}  // namespace calendar
