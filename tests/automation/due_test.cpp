#include "automation/due.h"

#include <cstdlib>

#include "../store/test_workspace.h"
#include "base/time.h"
#include "store/records.h"
#include "store/settings_rows.h"

using namespace automation;

namespace {

constexpr std::int64_t hour = 3600;
// Step of a simulated year, whose times are multiples of it.
constexpr std::int64_t simulation_step = hour / 4;
constexpr std::int64_t day = 24 * hour;
constexpr std::int64_t new_year = 1767222000;  // 1 January 2026, 00:00 in Prague
constexpr const char* home = "Europe/Prague";

// Sets the computer's time zone, which travel or a setting can change.
class Zone {
  public:
    Zone() { set(home); }
    ~Zone() {
        set("");
        ::unsetenv("TZ");
    }
    static void set(std::string_view name) {
        static std::string current;
        if (name != current) ::setenv("TZ", (current = name).c_str(), 1);
    }
};

// A simulated year. The functions tell for each minute the time zone, the time on the computer's clock and
// whether the computer is awake.
struct Year {
    const char* name;
    const char* (*zone)(std::int64_t time);
    std::int64_t (*clock)(std::int64_t time);
    bool (*is_awake)(std::int64_t time);
};
const char* at_home(std::int64_t) {
    return home;
}
std::int64_t correct_clock(std::int64_t time) {
    return time;
}
bool always_awake(std::int64_t) {
    return true;
}
std::int64_t day_of(std::int64_t time) {
    return (time - new_year) / day;
}

const Year years[] = {
    {"at home", at_home, correct_clock, always_awake},
    {"with a journey every nine days",
     [](std::int64_t time) {
         constexpr const char* zones[] = {home, "America/New_York", home, "Asia/Tokyo"};
         return zones[day_of(time) / 9 % 4];
     },
     correct_clock, always_awake},
    {"with clocks that are set back", at_home,
     [](std::int64_t time) {
         constexpr std::int64_t hours[] = {0, 0, 0, 1, 0, 0, 26};
         const bool is_night = (time - new_year) % day / hour == 3;
         return time - (is_night ? hours[day_of(time) % 7] * hour : 0);
     },
     always_awake},
    {"asleep from ten to nine", at_home, correct_clock,
     [](std::int64_t time) {
         const std::int64_t now = (time - new_year) % day / hour;
         return now >= 9 && now < 22;
     }},
};

Json schedule(const std::vector<std::string>& times) {
    Json record{{"id", "schedule:1"}, {"enabled", true}, {"time", times[0]}, {"days", {1, 2, 3, 4, 5, 6, 7}}};
    record["moreTimes"] = std::vector<std::string>{times.begin() + 1, times.end()};
    return record;
}

struct Starts {
    int count = 0;
    int repeated = 0;
};
Starts starts_in(const Year& year, Json record) {
    std::map<std::string, int> starts;
    for (std::int64_t time = new_year; time < new_year + 365 * day; time += simulation_step) {
        if (!year.is_awake(time)) continue;
        Zone::set(year.zone(time));
        const Moment moment = moment_at(year.clock(time));
        if (!is_due(record, moment, {})) continue;
        ++starts[*current_slot(record, moment)];
        record_start(record, moment);
    }
    Starts result;
    for (const auto& [slot, count] : starts) {
        result.count += count;
        result.repeated += count - 1;
    }
    return result;
}

TEST(SimulatedYear, StartsEachScheduleOnceAtItsTime) {
    const Zone zone;
    const std::pair<std::vector<std::string>, int> schedules[] = {
        {{"07:00"}, 365},
        {{"02:30"}, 365},  // skipped in one night of the year and repeated in another
        {{"00:15"}, 365},
        {{"01:00", "02:15", "02:45"}, 3 * 365 - 1},  // two coincide when the clocks go forward in March
        {{"07:00", "12:00", "18:00"}, 3 * 365},
    };
    for (const Year& year : years) {
        for (const auto& [times, expected] : schedules) {
            const Starts starts = starts_in(year, schedule(times));
            EXPECT_EQ(starts.repeated, 0) << year.name << ", " << times[0];
            const bool is_quiet_year = &year == years;
            if (is_quiet_year || times.size() == 1) {
                EXPECT_EQ(starts.count, expected) << year.name << ", " << times[0];
            }
        }
    }
}

TEST(SimulatedYear, StartsWorkflowsAndWatchesOnTime) {
    const Zone zone;
    Json workflow{{"schedule", {{"enabled", true}, {"time", "02:30"}, {"days", {1, 3}}}}};
    Json watch{{"enabled", true},  {"watch", true},      {"time", "08:00"},
               {"until", "18:00"}, {"everyMinutes", 30}, {"days", {1, 2, 3, 4, 5, 6, 7}}};
    Json once_a_day = watch;
    once_a_day.update({{"until", "09:00"}, {"everyMinutes", 1440}});
    int starts = 0;
    int checks = 0;
    int daily_checks = 0;
    for (std::int64_t time = new_year; time < new_year + 365 * day; time += simulation_step) {
        const Moment moment = moment_at(time);
        if (is_workflow_due(workflow, moment)) {
            ++starts;
            workflow["lastDate"] = moment.date;
        }
        if (is_due(watch, moment, {})) {
            ++checks;
            record_start(watch, moment);
        }
        if (is_due(once_a_day, moment, {})) {
            ++daily_checks;
            record_start(once_a_day, moment);
        }
    }
    EXPECT_EQ(starts, 104);
    EXPECT_EQ(checks, 365 * 20);
    EXPECT_GE(daily_checks, 364);  // on the day with 23 hours, less than 24 hours have passed
}

class DueSchedules : public testing::Test {
  protected:
    static Moment at(const char* time, int weekday = 1, std::int64_t now = 1'000'000) {
        return {
            .now = now, .date = "2026-03-09", .minute = *base::parse_clock_time(time), .weekday = weekday};
    }
    static bool is_due_with(Json record, const Json& more, const Moment& moment,
                            const LastTasks& tasks = {}) {
        if (!more.is_null()) record.update(more);
        return is_due(record, moment, tasks);
    }
    const Json daily = schedule({"07:00"});
    const Json twice = schedule({"07:00", "12:00"});
    const Json watch{{"id", "schedule:2"}, {"enabled", true},    {"watch", true}, {"time", "08:00"},
                     {"until", "18:00"},   {"everyMinutes", 30}, {"days", {1}}};
};

TEST_F(DueSchedules, DependOnTheirSettingsAndLastStart) {
    struct Case {
        const Json& record;
        Json more;
        Moment moment;
        bool is_due;
    };
    const Case cases[] = {
        {daily, {}, at("06:59"), false},
        {daily, {}, at("09:30"), true},  // the computer was asleep at 07:00
        {daily, {{"lastDate", "2026-03-09"}}, at("09:30"), false},
        {daily, {{"lastDate", "2026-03-08"}}, at("09:30"), true},
        {daily, {{"lastDate", "2026-03-10"}}, at("09:30"), false},  // after a flight to the west
        {daily, {{"lastDate", "2031-01-01"}}, at("09:30"), true},   // saved while the clock was wrong
        {daily, {{"days", {6, 7}}}, at("07:00"), false},
        {daily, {{"days", {6, 7}}}, at("07:00", 7), true},
        {daily, {{"enabled", "yes"}}, at("07:00"), false},
        {daily, {{"endAt", 1'000'000}}, at("07:00"), false},
        {daily, {{"endAt", 1'000'001}}, at("07:00"), true},
        {daily, {{"time", "7:00"}}, at("07:00"), false},
        {twice, {{"lastSlot", "2026-03-09 07:00"}}, at("11:59"), false},
        {twice, {{"lastSlot", "2026-03-09 07:00"}}, at("12:05"), true},
        {twice, {{"lastSlot", "2026-03-09 12:00"}}, at("12:06"), false},
        {watch, {}, at("07:59"), false},
        {watch, {}, at("08:00"), true},
        {watch, {}, at("18:00"), false},
        {watch, {{"lastRunAt", 1'000'000 - 29 * 60}}, at("12:00"), false},
        {watch, {{"lastRunAt", 1'000'000 - 30 * 60}}, at("12:00"), true},
        {watch, {{"lastRunAt", 1'000'000 + 29 * 60}}, at("12:00"), false},
        {watch, {{"lastRunAt", 1'000'000 + 31 * 60}}, at("12:00"), true},
        {watch, {{"everyMinutes", 10}}, at("12:00"), false},
        {watch, {{"everyMinutes", nullptr}, {"lastRunAt", 1'000'000 - 59 * 60}}, at("12:00"), false},
    };
    for (const Case& one : cases)
        EXPECT_EQ(is_due_with(one.record, one.more, one.moment), one.is_due)
            << one.more << " at " << one.moment.minute;
}

TEST_F(DueSchedules, WaitForTheLastTaskAndRetryAnInterruptedOne) {
    const Json ran{{"lastTaskId", "t"}, {"lastDate", "2026-03-09"}, {"lastSlot", "2026-03-09 07:00"}};
    const LastTasks open{.open = {"t"}};
    const LastTasks interrupted{.interrupted = {"t"}};
    EXPECT_FALSE(is_due_with(daily, {{"lastTaskId", "t"}}, at("08:00"), open));
    for (const Json& record : {daily, twice}) {
        EXPECT_TRUE(is_due_with(record, ran, at("08:00"), interrupted));
        Json retried = ran;
        retried["retryDate"] = "2026-03-09";
        EXPECT_FALSE(is_due_with(record, retried, at("08:00"), interrupted));
    }
    Json yesterday = ran;
    yesterday.update({{"lastDate", "2026-03-08"}, {"lastSlot", "2026-03-09 12:00"}});
    EXPECT_FALSE(is_due_with(twice, yesterday, at("12:00"), interrupted));
}

TEST_F(DueSchedules, StayDueAfterAnEarlyManualStart) {
    const Zone zone;
    const auto at_hour = [](std::int64_t hours) { return moment_at(new_year + hours * hour); };
    Json record = schedule({"18:00"});
    record_start(record, at_hour(8));
    EXPECT_EQ(record["lastDate"], "2026-01-01");
    EXPECT_TRUE(is_due(record, at_hour(18), {}));
    record_start(record, at_hour(18));
    EXPECT_FALSE(is_due(record, at_hour(20), {}));
    EXPECT_TRUE(is_due(record, at_hour(24 + 18), {}));
    record["time"] = "21:00";  // it has already run today
    EXPECT_FALSE(is_due(record, at_hour(21), {}));
}

// Restored schedules whose time has passed today count as started, since the copy can't tell.
TEST_F(DueSchedules, AreNotRepeatedAfterARestore) {
    const Zone zone;
    const base::TestClock clock{new_year + 12 * hour};
    TestWorkspace test;
    const auto db = test.lock();
    const Json days{1, 2, 3, 4, 5, 6, 7};
    const auto save = [&](const char* id, Json row, const char* time) {
        row.update(
            {{"id", id}, {"enabled", true}, {"days", days}, {"time", time}, {"lastDate", "2025-12-31"}});
        store::save_record(*db, store::Table::settings, row);
    };
    save("schedule:morning", {{"kind", "schedule"}}, "07:00");
    save("schedule:evening", {{"kind", "schedule"}}, "18:00");
    store::save_record(*db, store::Table::settings,
                       {{"id", "workflow:1"},
                        {"schedule", {{"enabled", true}, {"days", days}, {"time", "07:00"}}},
                        {"lastDate", "2025-12-31"}});
    store::adapt_restored_settings(*db);
    const auto at = [&](std::int64_t hours) { return moment_at(new_year + hours * hour); };
    const auto load = [&](const char* id) { return *store::load_record(*db, store::Table::settings, id); };
    EXPECT_FALSE(is_due(load("schedule:morning"), at(12), {}));
    EXPECT_TRUE(is_due(load("schedule:morning"), at(24 + 7), {}));
    EXPECT_TRUE(is_due(load("schedule:evening"), at(18), {}));
    EXPECT_FALSE(is_workflow_due(load("workflow:1"), at(12)));
    EXPECT_TRUE(is_workflow_due(load("workflow:1"), at(24 + 7)));
}

}  // namespace
