#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "store/chats/conversations.h"

namespace store {

// Filters and options for a list of conversations. An empty filter matches everything.
struct Search {
    std::string query;
    std::string account;
    std::string provider;
    std::string project;
    std::string agent;
    std::string kind;
    std::string from;  // dates such as "2024-01-31", inclusive
    std::string to;
    bool unfiled = false;  // only conversations without a project
    bool archived = false;
    std::uint32_t offset = 0;
    bool by_use = false;    // sorts by last use, latest first
    bool by_title = false;  // the same, but title matches come first
    bool lines = false;     // the caller adds the matching lines (snippets.h)
    bool ids = false;       // returns the ids of all instead of a page: {ids}
};
Search read_search(const Json& filters);  // fails with "Invalid search filters"

// The time of a conversation's latest request, and the row of that task, since many have the same second.
struct LastUse {
    double at = 0;
    std::int64_t task = 0;
    auto operator<=>(const LastUse&) const = default;
};
using LastUses = std::unordered_map<std::string, LastUse>;  // by conversation

// Search results before filtering. Collected under the workspace lock; list_conversations() needs no lock.
struct SearchResults {
    std::shared_ptr<const RowList<Conversation>> conversations;
    std::optional<std::unordered_set<std::string>> hits;  // ids that match the query
    std::unordered_set<std::string> title_hits;           // ids whose titles match it
    std::shared_ptr<const LastUses> last_uses;            // set if the list is sorted by use
    Json related = Json::array();                         // matching tasks, projects, agents and notes
    bool indexing = false;
    bool index_failed = false;
    std::size_t unreadable = 0;
};
SearchResults find_conversations(Connection& db, const Search& search);

// Returns a page of 100 conversations, pinned ones first, then newest first:
// {total, items, related, indexing, indexFailed, unreadable}.
Json list_conversations(const SearchResults& found, const Search& search);

// Returns the number of conversations in each project and the latest ones, by last use if `found` has it.
Json activity_overview(const SearchResults& found);

}  // namespace store
