#pragma once

#include <optional>
#include <unordered_map>

#include "store/records.h"

namespace store {

// Full-text index of conversations, messages, agents, projects, memory notes and tasks, for this connection
// only. A background thread fills it after the start (search_indexer.h); writers keep it up to date.
void open_search_index(Connection& db);     // once, for the writing connection
bool merge_index_segments(Connection& db);  // merges a little; false when nothing is left to merge

// Indexes the text under its kind and id, replacing an earlier entry.
void index_text(Connection& db, std::string_view kind, std::string_view id, std::string_view text);
// Keeps an existing entry: a writer has indexed newer text than the background thread has read.
void index_text_if_missing(Connection& db, std::string_view kind, std::string_view id, std::string_view text);
void remove_text(Connection& db, std::string_view kind, std::string_view id);

// `row`: rowid of the message; without it, find_messages() doesn't return the message.
void index_message(Connection& db, std::string_view conversation, std::string_view text,
                   std::int64_t row = 0);
void remove_conversation_text(Connection& db, std::string_view conversation);  // including its messages

// Whether records of this table are indexed. Their entries have ids such as "tasks:ID".
bool is_searchable(Table table);
void index_record(Connection& db, Table table, const Json& record);
std::string searchable_text(const std::function<std::string_view(std::string_view member)>& text_of);

// Returns up to 20,000 distinct ids whose text has, for each word of the query, a word that begins with it;
// nullopt for a blank query. Conversations are also found by their messages.
std::optional<std::vector<std::string>> find_text(Connection& db, std::string_view query,
                                                  std::string_view kind = {});  // empty: all kinds

// Returns for each of these conversations the row of a message that contains all words of the query. Messages
// written since the start are not found.
std::unordered_map<std::string, std::int64_t> find_matching_rows(
    Connection& db, std::string_view query, const std::vector<std::string>& conversations);

// Returns up to 3000 messages with a word that begins with one of `words`, best match first. The words may
// contain only letters and digits.
struct FoundMessage {
    std::string conversation;
    std::int64_t row;
};
std::vector<FoundMessage> find_messages(Connection& db, const std::vector<std::string>& words);
bool is_common_word(Connection& db, std::string_view word);  // in more than 20,000 texts

enum class IndexState { building, complete, failed };
IndexState index_state(Connection& db);

// Hand a range of rows, both ends included, to the background thread for indexing. For bulk writes, after
// their transaction.
void index_conversations_later(Connection& db, std::int64_t first_row, std::int64_t last_row);
void index_messages_later(Connection& db, std::int64_t first_row, std::int64_t last_row);

// Rebuilds the index. Call after replacing the contents of the file.
void index_all_later(Connection& db);

}  // namespace store
