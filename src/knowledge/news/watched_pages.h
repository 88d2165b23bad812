#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "store/connection.h"

namespace news {

struct WatchedPage {
    std::string url;
    std::string text;  // or "[PAGE NOT AVAILABLE: …]"
    bool is_readable() const;
};

std::vector<WatchedPage> load_pages(const std::vector<std::string>& urls, const std::stop_token& stop);

// Returns the changes since the schedule's last check, empty if there are none. A page without a copy counts
// as changed. If the task with the last changes was neither completed nor rejected, the user doesn't know
// them, and the copies before them are used.
std::string compare_with_copies(store::Connection& db, std::string_view schedule,
                                const std::vector<WatchedPage>& pages);

// Saves copies of the pages for the next comparison. `task` is the id of the task that reports the changes to
// the user, empty if there are none.
void save_copies(store::Connection& db, std::string_view schedule, const std::vector<WatchedPage>& pages,
                 std::string_view task = {});
// Call it for a completed task. If that task repeats a failed one with the same changes, the user knows them
// now.
void mark_changes_reported(store::Connection& db, std::string_view schedule, const Json& task);
void delete_copies(store::Connection& db, std::string_view schedule);

}  // namespace news
