#pragma once

#include <string>
#include <vector>

#include "store/page/run_lists.h"

namespace store {

// What the page keeps of the workspace, as far as it has changed: small enough to be asked for after every
// click, however much the workspace holds. Taken under the lock, written out without it.
struct ShortSnapshot {
    struct List {
        const char* member;
        Record (*shown)(const Record& record);  // as the page sees it; null when it does not
        bool is_whole = false;                  // it takes the place of what the page has
        std::vector<Record> records;            // in the order of their rows
        std::vector<std::string> removed;       // ids
    };
    std::string cursor;                   // for the next request: all that changes from here on
    std::vector<List> lists;              // those in which something has changed
    std::vector<StoredRun> runs;          // the records of the list "tasks"
    std::vector<std::string> unreadable;  // records that are left out, in all tables
    bool has_media = false;               // there are photos or videos in a library
};

// `since`: the cursor of the page's last answer.
ShortSnapshot take_short_snapshot(Connection& db, std::string_view since);

// {cursor, lists: {name: {whole, records, removed}}, unreadable, hasMedia}
Json write_short_snapshot(const ShortSnapshot& snapshot);

}  // namespace store
