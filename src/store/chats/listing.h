#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "store/chats/conversations.h"

namespace store {

// What a list of conversations is asked for. A filter that is left empty lets everything through.
struct Search {
    std::string query;
    std::string account;
    std::string provider;
    std::string project;
    std::string agent;
    std::string kind;
    std::string from;  // days such as "2024-01-31", both included
    std::string to;
    bool unfiled = false;  // only those in no project
    bool archived = false;
    std::uint32_t offset = 0;
    bool by_use = false;    // what was asked something last comes first
    bool by_title = false;  // the same, after those that are called so
    bool lines = false;     // the caller adds the lines that were found (found_lines.h)
    bool ids = false;       // in place of a page, the ids of all: {ids}
};
Search read_search(const Json& filters);  // fails with "Invalid search filters"

// When a conversation was last asked something, and the row of that task: many have the same second.
struct LastUse {
    double at = 0;
    std::int64_t task = 0;
    auto operator<=>(const LastUse&) const = default;
};
using LastUses = std::unordered_map<std::string, LastUse>;  // by conversation

// The two halves of a search: only the first needs the lock.
struct Found {
    std::shared_ptr<const RowList<Conversation>> conversations;
    std::optional<std::unordered_set<std::string>> hits;  // of the words that were looked for
    std::unordered_set<std::string> titled;               // those with the words in their titles
    std::shared_ptr<const LastUses> uses;                 // when they are wanted
    Json related = Json::array();  // tasks, projects, agents and notes with those words
    bool indexing = false;
    bool index_failed = false;
    std::size_t unreadable = 0;
};
Found find_conversations(Connection& db, const Search& search);

// One page of 100, pinned ones first, newest first:
// {total, items, related, indexing, indexFailed, unreadable}.
Json list_conversations(const Found& found, const Search& search);

// The conversations of each project counted, and the latest ones; by their last use where that was wanted.
Json activity_overview(const Found& found);

}  // namespace store
