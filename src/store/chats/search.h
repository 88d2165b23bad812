#pragma once

#include <optional>
#include <unordered_map>

#include "store/records.h"

namespace store {

// The words of conversations, messages, agents, projects, memory notes and tasks, for this connection alone.
// A background thread fills it after the start (search_indexer.h); the writers keep it in step.
void open_search_index(Connection& db);  // once, for the writing connection
bool tidy_index(Connection& db);         // a little, now and then; false when nothing is left to do

// Of each kind and id there is one entry; a new one replaces it.
void index_text(Connection& db, std::string_view kind, std::string_view id, std::string_view text);
// What a writer has indexed meanwhile is newer than what was read before.
void index_text_if_missing(Connection& db, std::string_view kind, std::string_view id, std::string_view text);
void forget_text(Connection& db, std::string_view kind, std::string_view id);

// `row`: where the message stands, for those that find_messages() may give.
void index_message(Connection& db, std::string_view conversation, std::string_view text,
                   std::int64_t row = 0);
void forget_conversation_text(Connection& db, std::string_view conversation);  // with all its messages

// Tasks, agents, memory notes and projects are found by "table:id".
bool is_searched(Table table);
void index_record(Connection& db, Table table, const Json& record);
std::string searchable_text(const std::function<std::string_view(std::string_view member)>& text_of);

// The distinct ids, at most 20,000, whose text has a word that begins with each word of the query; nothing
// for a query of white space. Conversations are found by their messages too.
std::optional<std::vector<std::string>> find_text(Connection& db, std::string_view query,
                                                  std::string_view kind = {});  // of all kinds

// Of each of these conversations the row of a message that holds all words of the query, if there is one from
// before the start.
std::unordered_map<std::string, std::int64_t> find_places(Connection& db, std::string_view query,
                                                          const std::vector<std::string>& conversations);

// Messages that hold a word which begins with one of these, the best first, at most 3000. The words hold
// letters and digits only.
struct FoundMessage {
    std::string conversation;
    std::int64_t row;
};
std::vector<FoundMessage> find_messages(Connection& db, const std::vector<std::string>& words);
bool is_common_word(Connection& db, std::string_view word);  // more than 20,000 texts hold it

enum class IndexState { building, complete, failed };
IndexState index_state(Connection& db);

// For the words of very many rows, after the transaction that wrote them, both ends included: the background
// thread indexes them.
void index_conversations_later(Connection& db, std::int64_t first_row, std::int64_t last_row);
void index_messages_later(Connection& db, std::int64_t first_row, std::int64_t last_row);

// After the contents of the file were replaced.
void index_all_later(Connection& db);

}  // namespace store
