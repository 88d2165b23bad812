#include "automation/due.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/local_time.h"
#include "base/time.h"

namespace automation {

namespace {

constexpr std::int64_t default_interval = 60;
constexpr std::size_t max_further_times = 11;

std::string format_date(std::chrono::local_days day) {
    const std::chrono::year_month_day date{day};
    return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()));
}

std::string day_after(const std::string& date) {
    const auto noon = base::parse_date_time(date + "T12:00:00Z");
    return noon ? base::utc_date(*noon + 86400) : date;
}

// Whether the slot or date `current` has already had its start. Clocks can go back (end of daylight saving
// time, travel, manual changes), so nothing up to the last start is repeated. A last start later than
// tomorrow was recorded by a wrong clock and is ignored.
bool was_started(std::string_view last, std::string_view current, const Moment& moment) {
    return current <= last && last.substr(0, moment.date.size()) <= day_after(moment.date);
}

bool is_watch_due(const Json& schedule, const Moment& moment) {
    const auto until = base::parse_clock_time(base::text(schedule, "until"));
    if (!until || moment.minute >= *until) return false;
    const Json& given = base::member(schedule, "everyMinutes");
    if (!given.is_null() && !given.is_number_integer()) return false;
    const std::int64_t interval = given.is_null() ? default_interval : given.get<std::int64_t>();
    if (interval < 15 || interval > 1440) return false;
    const Json& last = base::member(schedule, "lastRunAt");
    if (!last.is_number_integer() || last < 0) return true;
    // Compares whole minutes: schedules are checked at intervals, and the delays would add up until a daily
    // check falls outside its hours.
    const std::int64_t since = moment.now / 60 - last.get<std::int64_t>() / 60;
    return since >= interval || since < -interval;
}

// Whether the user started the schedule by hand before its first time today. It then still runs at that time.
// A start at a scheduled time sets `lastSlot` and counts for the whole day, even if the user has changed the
// time since.
bool was_started_early(const Json& schedule, const Moment& moment) {
    const Json& last = base::member(schedule, "lastRunAt");
    if (!last.is_number_integer() || !base::text_equals(schedule, "lastDate", moment.date) ||
        base::text(schedule, "lastSlot").starts_with(moment.date))
        return false;
    const Moment start = moment_at(last.get<std::int64_t>());
    return start.date == moment.date && start.minute < times_of_day(schedule).front();
}

bool is_daily_due(const Json& schedule, const Moment& moment) {
    const auto slot = current_slot(schedule, moment);
    if (!slot || was_started(base::text(schedule, "lastSlot"), *slot, moment)) return false;
    return times_of_day(schedule).size() > 1 ||
           !was_started(base::text(schedule, "lastDate"), moment.date, moment) ||
           was_started_early(schedule, moment);
}

}  // namespace

Moment moment_at(std::int64_t now) {
    const std::chrono::local_seconds here = base::TimeZone{}.local(now);
    const auto day = std::chrono::floor<std::chrono::days>(here);
    return {.now = now,
            .date = format_date(day),
            .minute = static_cast<int>((here - day).count() / 60),
            .weekday = static_cast<int>(std::chrono::weekday{day}.iso_encoding())};
}

bool includes_weekday(const Json& days, int weekday) {
    return days.is_array() && std::ranges::any_of(days, [&](const Json& day) {
               return day.is_number_integer() && day == weekday;
           });
}

std::vector<int> times_of_day(const Json& schedule) {
    std::vector<int> times;
    const auto add = [&](const Json& time) {
        if (!time.is_string()) return;
        if (const auto minutes = base::parse_clock_time(time.get_ref<const std::string&>()))
            times.push_back(*minutes);
    };
    add(base::member(schedule, "time"));
    const Json& more = base::array(schedule, "moreTimes");
    for (std::size_t i = 0; i < std::min(max_further_times, more.size()); ++i)
        add(more[i]);
    std::ranges::sort(times);
    const auto duplicates = std::ranges::unique(times);
    times.erase(duplicates.begin(), duplicates.end());
    return times;
}

bool has_ended(const Json& schedule, std::int64_t now) {
    const Json& end = base::member(schedule, "endAt");
    return end.is_number_integer() && end >= 0 && end <= now;
}

std::optional<std::string> current_slot(const Json& schedule, const Moment& moment) {
    const std::vector<int> times = times_of_day(schedule);
    const auto next = std::ranges::upper_bound(times, moment.minute);
    if (next == times.begin()) return std::nullopt;
    const int time = *std::prev(next);
    return fmt::format("{} {:02}:{:02}", moment.date, time / 60, time % 60);
}

bool was_interrupted(const Json& schedule, const Moment& moment, const LastTasks& tasks) {
    return !base::flag(schedule, "watch") && base::text_equals(schedule, "lastDate", moment.date) &&
           tasks.interrupted.contains(base::text(schedule, "lastTaskId"));
}

bool is_due(const Json& schedule, const Moment& moment, const LastTasks& tasks) {
    if (!base::flag(schedule, "enabled") || has_ended(schedule, moment.now) ||
        !includes_weekday(base::member(schedule, "days"), moment.weekday) ||
        tasks.open.contains(base::text(schedule, "lastTaskId")))
        return false;
    if (!base::flag(schedule, "watch")) {
        const bool was_retried = base::text_equals(schedule, "retryDate", moment.date) &&
                                 (!base::text_equals(schedule, pending_retry_date, moment.date) ||
                                  !base::text(schedule, "dispatchId").empty());
        const bool may_retry = current_slot(schedule, moment) && !was_retried;
        return is_daily_due(schedule, moment) || (may_retry && was_interrupted(schedule, moment, tasks));
    }
    const auto start = base::parse_clock_time(base::text(schedule, "time"));
    return start && moment.minute >= *start && is_watch_due(schedule, moment);
}

bool is_workflow_due(const Json& workflow, const Moment& moment) {
    const Json& start = base::member(workflow, "schedule");
    const auto slot = current_slot(start, moment);
    return base::flag(start, "enabled") && slot &&
           includes_weekday(base::member(start, "days"), moment.weekday) &&
           !was_started(base::text(workflow, "lastSlot"), *slot, moment) &&
           !was_started(base::text(workflow, "lastDate"), moment.date, moment);
}

void record_start(Json& schedule, const Moment& moment) {
    schedule["lastRunAt"] = moment.now;
    schedule["lastDate"] = moment.date;
    if (const auto slot = current_slot(schedule, moment)) schedule["lastSlot"] = *slot;
}

}  // namespace automation
