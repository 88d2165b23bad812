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

// How texts and queries have to be written for FTS5.
std::string as_indexed(std::string_view text);
std::string match_expression(std::string_view query, std::string_view between = " AND ");

// The index is a database of its own, "search", attached to the connection: one without a name, or a saved
// one (saved_words.h).
void attach_words(Connection& db, std::string_view file);
void set_up_words(Connection& db);
void make_word_tables(Connection& db);
void forget_entry(Connection& db, std::uint32_t number);

// Which entry a row of words belongs to. Numbers are never used twice: words stay in the index when their
// entry goes or changes, and lead to no entry then.
struct WordRows {
    std::vector<std::uint32_t> entry_of_row{0};
    std::vector<std::uint32_t> message_of_row{0};  // its row in the table; 0 for other texts
    std::uint32_t last_entry = 0;
    std::size_t untidied = 0;      // bytes of text since the index was last tidied
    bool is_made_at_once = false;  // and tidied at its end
};

// One table, or some rows of it, whose words the background thread still has to index. It takes the newest
// first: they are looked for most.
struct IndexPart {
    enum Source { conversations, agents, projects, memory, messages, tasks };
    Source source;
    std::int64_t before = std::numeric_limits<std::int64_t>::max();  // the last row done
    std::int64_t first = std::numeric_limits<std::int64_t>::min();
};

inline constexpr IndexPart everything[] = {{IndexPart::conversations}, {IndexPart::agents},
                                           {IndexPart::projects},      {IndexPart::memory},
                                           {IndexPart::messages},      {IndexPart::tasks}};

// Lives with the connection, so that work for contents that were replaced goes with them.
struct IndexWork {
    bool has_begun = false;  // else nothing was done for these contents yet
    std::deque<IndexPart> parts{std::begin(everything), std::end(everything)};
    bool is_incomplete = false;  // a record could not be read
    bool has_stopped = false;    // nothing could be read; more work begins where it ended
    std::uint64_t number = next_number();

    static std::uint64_t next_number() {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
    }
};

}  // namespace store
