#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// Normalize texts and queries for FTS5.
std::string normalize_for_index(std::string_view text);
std::string match_expression(std::string_view query, std::string_view separator = " AND ");

// The index is a separate database attached as "search": a temporary one, or a saved one
// (saved_search_index.h).
void attach_index(Connection& db, std::string_view file);
void configure_index(Connection& db);
void create_index_tables(Connection& db);
void remove_index_entry(Connection& db, std::uint32_t number);

// Maps the rows of the word table to index entries. Entry numbers are never reused: the words of a deleted or
// changed entry stay in the index and then lead to no entry.
struct WordRows {
    std::vector<std::uint32_t> entry_of_row{0};
    std::vector<std::uint32_t> message_of_row{0};  // rowid of the message; 0 for other texts
    std::uint32_t last_entry = 0;
    std::size_t unmerged_bytes = 0;  // bytes added since the last merge_index_segments()
    bool is_bulk_built = false;      // and tidied once at the end
};

// A table, or a range of its rows, that the background thread still has to index. It starts with the newest
// rows, which are searched most.
struct IndexPart {
    enum Source { conversations, agents, projects, memory, messages, tasks };
    Source source;
    std::int64_t before = std::numeric_limits<std::int64_t>::max();  // the last row indexed
    std::int64_t first = std::numeric_limits<std::int64_t>::min();
};

inline constexpr IndexPart all_index_parts[] = {{IndexPart::conversations}, {IndexPart::agents},
                                                {IndexPart::projects},      {IndexPart::memory},
                                                {IndexPart::messages},      {IndexPart::tasks}};

// State of the background indexing. Cached in the connection, so that it is discarded with the contents it
// describes.
struct IndexingState {
    bool has_begun = false;  // false: not started for these contents
    std::deque<IndexPart> parts{std::begin(all_index_parts), std::end(all_index_parts)};
    bool is_incomplete = false;  // a record could not be read
    bool has_stopped = false;    // reading failed; new work resumes where it stopped
    std::uint64_t number = next_number();

    static std::uint64_t next_number() {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
    }
};

}  // namespace store
