#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>
#include <vector>

namespace calendar {

// Days only: nothing here converts between time zones.
using Day = std::chrono::sys_days;

std::optional<Day> read_day(std::string_view text);  // its first eight digits, "20250301"

struct Window {
    Day first;
    Day last;  // the last one that counts
};

// The simple rules by which calendar services repeat an event ("RRULE"). What starts on a day repeats within
// `most_days`.
class RepeatRule {
  public:
    // Nothing for rules that are not understood: their events stay out.
    static std::optional<RepeatRule> read(std::string_view text, Day start, int most_days = 7'400);

    // Whether such a rule means what read() makes of it. Others are read by AnyRule.
    static bool knows(std::string_view text);

    std::vector<Day> days_in(const Window& window) const;

  private:
    enum Frequency { daily, weekly, monthly, yearly };
    struct Period {  // a day, week, month or year of the rule
        Day first;
        std::uint32_t days;  // on which the event takes place: the lowest bit is the first one
    };

    bool read_weekdays(std::string_view list);  // whether it names any
    bool read_days_of_month(std::string_view list);
    bool fits(unsigned day, unsigned weekday, unsigned length) const;
    std::uint32_t days_of_month(std::chrono::year_month month) const;
    Period period(std::int64_t number) const;
    std::int64_t period_of(Day day) const;
    std::uint64_t count_before(std::int64_t period) const;

    static constexpr std::uint64_t endless = std::numeric_limits<std::uint64_t>::max();

    Day start_;
    Frequency frequency_ = daily;
    std::int64_t interval_ = 1;
    std::uint64_t count_ = endless;
    Day last_;
    bool by_weekday_ = false;
    std::uint32_t week_ = 0;                   // the lowest bit is Monday
    std::array<std::uint16_t, 7> ordinals_{};  // of each weekday: -5 to 5 as bits, 0 for every one of a month
    std::uint32_t from_first_ = 0;             // days of the month: the lowest bit is the first day
    std::uint32_t from_last_ = 0;              // the lowest bit is the last day
    // By the weekday of a month's first day and by its length. A rule may go through hundreds of months.
    mutable std::array<std::uint32_t, 28> months_{};
};

}  // namespace calendar
