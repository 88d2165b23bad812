#pragma once

#include <chrono>
#include <optional>
#include <string_view>
#include <vector>

namespace calendar {

// A date without a time. Nothing here converts between time zones.
using Day = std::chrono::sys_days;

std::optional<Day> parse_day(std::string_view text);  // reads the first eight digits, "20250301"

struct Window {
    Day first;
    Day last;  // inclusive
};

// Recurrence rules of calendar events ("RRULE" in RFC 5545), such as "every second Monday" and "the last
// working day".
class RepeatRule {
  public:
    // Returns nullopt for week numbers, hours and other parts that calendars hardly use.
    static std::optional<RepeatRule> parse(std::string_view text, Day start);

    std::vector<Day> days_in(const Window& window) const;

  private:
    enum Frequency { daily, weekly, monthly, yearly };
    struct Weekday {
        int ordinal;  // 2 for the second, -1 for the last, 0 for every one
        int day;      // 0 for Monday
    };

    bool parse_part(std::string_view name, std::string_view value);
    void fill_defaults();
    Day first_of_week(Day day) const;
    Window period(int number) const;
    int period_of(Day day) const;
    bool has_ordinal(Day day, int ordinal) const;
    bool has_weekday(Day day) const;
    bool matches(Day day) const;
    std::vector<Day> days_of(const Window& period) const;

    Day start_;
    Day until_ = Day::max();
    std::optional<Frequency> frequency_;
    int interval_ = 1;
    std::optional<unsigned> count_;
    int week_start_ = 0;
    std::vector<int> months_;
    std::vector<int> days_;           // of the month; negative ones count from its end
    std::vector<int> set_positions_;  // positions among the matching days of a period
    std::vector<Weekday> weekdays_;
};

}  // namespace calendar
