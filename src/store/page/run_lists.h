#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

namespace store {

// A run for the page's lists. Loading it needs the workspace lock, serialize_runs() doesn't.
struct StoredRun {
    std::int64_t row;  // lists are sorted by it
    std::string sealed;
};
std::vector<StoredRun> load_runs(Connection& db, const std::set<std::int64_t>& rows);

// Returns the runs as lists show them: the beginning of long texts, the number of steps and changes. `cut`
// tells that there is more. To show another member in lists, add it to `shown_members`.
Json serialize_runs(const std::vector<StoredRun>& runs);

// Returns what the page shows of a run's `attempts`: the message and who continued.
Json shown_attempts(const Json& attempts);

// Returns the runs that are active or wait for the user, and the latest ones.
std::vector<StoredRun> current_runs(Connection& db);

// Returns the account that received the latest files of a chat, since others don't have them. Empty if there
// are none.
std::string account_with_files(Connection& db, std::string_view conversation);

// Filters for the list of finished work. An empty filter matches everything.
struct EndedSearch {
    std::string query;
    std::string agent;
    std::string project;
    Json statuses;
    bool has_changes = false;
    std::size_t offset = 0;
};
EndedSearch read_ended_search(const Json& filters);

struct EndedRuns {
    std::size_t total = 0;
    std::vector<StoredRun> page;  // up to 100, last ended first
    bool indexing = false;        // the search doesn't cover all older runs yet
};
EndedRuns find_ended_runs(Connection& db, const EndedSearch& search);

}  // namespace store
