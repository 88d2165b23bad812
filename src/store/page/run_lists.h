#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

namespace store {

// Runs for the page's lists, in two halves: only the first needs the lock.
struct StoredRun {
    std::int64_t row;  // they are shown in this order
    std::string sealed;
};
std::vector<StoredRun> load_runs(Connection& db, const std::set<std::int64_t>& rows);

// Of long texts the beginning, of what a run did and changed the number; `cut` tells that there is more. A
// member that a list begins to show gets its place in the table of this function.
Json write_runs(const std::vector<StoredRun>& runs);

// What the page shows of a run's `attempts`: what was said, and who went on.
Json shown_attempts(const Json& attempts);

// Those that go on or wait for the person's word, and the latest.
std::vector<StoredRun> current_runs(Connection& db);

// The account that got the latest files of a chat: only there are they known. Empty where there are none.
std::string account_with_files(Connection& db, std::string_view conversation);

// What the list of finished work is asked for. A filter that is left empty lets everything through.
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
    std::vector<StoredRun> page;  // up to 100, the last ended first
    bool indexing = false;        // older runs are still being read for the search
};
EndedRuns find_ended_runs(Connection& db, const EndedSearch& search);

}  // namespace store
