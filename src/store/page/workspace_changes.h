#pragma once

#include <string>
#include <vector>

#include "store/page/run_lists.h"

namespace store {

// Changes to the workspace data that the page caches. Small enough to be requested after every click, however
// large the workspace is. Collected under the workspace lock, serialized without it.
struct WorkspaceChanges {
    struct List {
        const char* member;
        Record (*shown)(const Record& record);  // returns the page's version, null to hide it
        bool is_whole = false;                  // replaces the page's list
        std::vector<Record> records;            // in the order of their rows
        std::vector<std::string> removed;       // ids
    };
    std::string cursor;                   // for the next request, which returns later changes
    std::vector<List> lists;              // only those that have changed
    std::vector<StoredRun> runs;          // the records of the list "tasks"
    std::vector<std::string> unreadable;  // unreadable records of all tables
    bool has_media = false;               // there are photos or videos in a library
};

// `since`: the cursor of the last answer to the page.
WorkspaceChanges find_workspace_changes(Connection& db, std::string_view since);

// {cursor, lists: {name: {whole, records, removed}}, unreadable, hasMedia}
Json serialize_workspace_changes(const WorkspaceChanges& changes);

}  // namespace store
