#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json.h"

// What starts by itself, and when. Nothing here reads a clock or the workspace.
namespace automation {

// What the clocks show. One reading serves a whole pass and all that it marks.
struct Moment {
    std::int64_t now = 0;  // seconds since 1970
    std::string date;      // here: "2026-03-09"
    int minute = 0;        // of the day
    int weekday = 1;       // Monday
};
Moment moment_at(std::int64_t now);

// The tasks that schedules started last, where they matter for the next start.
struct LastTasks {
    std::set<std::string, std::less<>> open;         // still to be done, or waiting for the person
    std::set<std::string, std::less<>> interrupted;  // by the end of the app
};

bool names_weekday(const Json& days, int weekday);
std::vector<int> times_of_day(const Json& schedule);  // as minutes, in their order
bool has_ended(const Json& schedule, std::int64_t now);

// The latest of the day's times that has come, "2026-03-09 07:00".
std::optional<std::string> current_slot(const Json& schedule, const Moment& moment);

// A record's date of a second try that was marked in `retryDate` and has no task yet. Where the app ended
// before it got one, that try is still to be made.
inline constexpr const char* retry_is_due = "retryIsDue";

// A record's last failure that the person was told of, with its date.
inline constexpr const char* told_failure = "toldFailure";

bool is_due(const Json& schedule, const Moment& moment, const LastTasks& tasks);

// Today's task was cut off by the end of the app. It is started once more that day.
bool was_interrupted(const Json& schedule, const Moment& moment, const LastTasks& tasks);

bool is_workflow_due(const Json& workflow, const Moment& moment);

// A start counts before it is made, so that no failure repeats with every pass.
void count_start(Json& schedule, const Moment& moment);

}  // namespace automation
