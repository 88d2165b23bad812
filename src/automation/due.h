#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json.h"

// Decides which schedules and workflows are due. Reads neither the clock nor the workspace.
namespace automation {

// A reading of the clock. One reading serves a whole pass and everything that the pass records.
struct Moment {
    std::int64_t now = 0;  // seconds since 1970
    std::string date;      // local date, "2026-03-09"
    int minute = 0;        // of the day
    int weekday = 1;       // ISO weekday; 1 is Monday
};
Moment moment_at(std::int64_t now);

// Ids of the tasks that affect whether a schedule starts again.
struct LastTasks {
    std::set<std::string, std::less<>> open;         // unfinished or waiting for approval
    std::set<std::string, std::less<>> interrupted;  // cut off by the end of the app
};

bool includes_weekday(const Json& days, int weekday);
std::vector<int> times_of_day(const Json& schedule);  // sorted, in minutes since midnight
bool has_ended(const Json& schedule, std::int64_t now);

// Returns the latest of today's times that has come, such as "2026-03-09 07:00", nullopt before the first
// one.
std::optional<std::string> current_slot(const Json& schedule, const Moment& moment);

// Schedule member with the date of a retry that is recorded in `retryDate` but has no task yet. If the app
// ends before the task exists, the retry is still due.
inline constexpr const char* pending_retry_date = "retryIsDue";

// Schedule member with the last failure that the user was notified of, and its date.
inline constexpr const char* reported_failure = "toldFailure";

bool is_due(const Json& schedule, const Moment& moment, const LastTasks& tasks);

// Whether the end of the app cut off today's task. The schedule is then started once more on that day.
bool was_interrupted(const Json& schedule, const Moment& moment, const LastTasks& tasks);

bool is_workflow_due(const Json& workflow, const Moment& moment);

// Records a start in the schedule. Failed starts count too, so that they aren't repeated with every pass.
void record_start(Json& schedule, const Moment& moment);

}  // namespace automation
