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
std::string as_indexed(std::string_view text);
std::string match_expression(std::string_view query, std::string_view between = " AND ");

// The index is a separate database attached as "search": a temporary one, or a saved one (saved_words.h).
void attach_words(Connection& db, std::string_view file);
void set_up_words(Connection& db);
void make_word_tables(Connection& db);
void forget_entry(Connection& db, std::uint32_t number);

// Maps the rows of the word table to index entries. Entry numbers are never reused: the words of a deleted or
// changed entry stay in the index and then lead to no entry.
struct WordRows {
    std::vector<std::uint32_t> entry_of_row{0};
    std::vector<std::uint32_t> message_of_row{0};  // rowid of the message; 0 for other texts
    std::uint32_t last_entry = 0;
    std::size_t untidied = 0;      // bytes added since the last tidy_index()
    bool is_made_at_once = false;  // and tidied once at the end
};

// A table, or a range of its rows, that the background thread still has to index. It starts with the newest
// rows, which are searched most.
struct IndexPart {
    enum Source { conversations, agents, projects, memory, messages, tasks };
    Source source;
    std::int64_t before = std::numeric_limits<std::int64_t>::max();  // the last row indexed
    std::int64_t first = std::numeric_limits<std::int64_t>::min();
};

inline constexpr IndexPart everything[] = {{IndexPart::conversations}, {IndexPart::agents},
                                           {IndexPart::projects},      {IndexPart::memory},
                                           {IndexPart::messages},      {IndexPart::tasks}};

// State of the background indexing. Cached in the connection, so that it is discarded with the contents it
// describes.
struct IndexWork {
    bool has_begun = false;  // false: not started for these contents
    std::deque<IndexPart> parts{std::begin(everything), std::end(everything)};
    bool is_incomplete = false;  // a record could not be read
    bool has_stopped = false;    // reading failed; new work resumes where it stopped
    std::uint64_t number = next_number();

    static std::uint64_t next_number() {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
    }
};

}  // namespace store
