#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <limits>
#include <string>
#include <string_view>

namespace store {

// How texts and queries have to be written for FTS5.
std::string as_indexed(std::string_view text);
std::string match_expression(std::string_view query, std::string_view between = " AND ");

// One table, or some rows of it, whose words the background thread still has to index. It takes the newest
// first: they are looked for most.
struct IndexPart {
    enum Source { conversations, messages, agents, projects, memory, tasks };
    Source source;
    std::int64_t before = std::numeric_limits<std::int64_t>::max();  // the last row done
    std::int64_t first = std::numeric_limits<std::int64_t>::min();
};

// Lives with the connection, so that work for contents that were replaced goes with them.
struct IndexWork {
    std::deque<IndexPart> parts = {{IndexPart::conversations}, {IndexPart::agents},   {IndexPart::projects},
                                   {IndexPart::memory},        {IndexPart::messages}, {IndexPart::tasks}};
    bool is_incomplete = false;  // a record could not be read
    bool has_stopped = false;    // nothing could be read; more work begins where it ended
    std::uint64_t number = next_number();

    static std::uint64_t next_number() {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
    }
};

}  // namespace store
