#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"
#include "store/row_list.h"

namespace store {

// A conversation as lists show it, without its messages.
struct Conversation {
    std::int64_t row;
    std::string id;
    std::string account;
    std::string provider;
    Record header;        // written by the chat or the import
    Record organization;  // what the user decided about it
    // What every list asks of all of them.
    double time;
    bool is_hidden;
    bool is_archived;
    bool is_pinned;
    std::string problem;  // why its records can't be opened; then it is in no list
};

// All of them that can be read, oldest first. Kept with the connection and brought up to date by the rows
// written since, so a caller can take the list and give the lock back before looking through it.
struct ReadableConversations {
    std::shared_ptr<const RowList<Conversation>> conversations;
    std::size_t left_out = 0;
};
ReadableConversations readable_conversations(Connection& db);

Record load_header(Connection& db, std::string_view id);  // null when there is none that can be read
// The same for an agent's own chat; null for any other, also where the agent goes on with an imported one or
// does its part for a team.
Record load_header_of(Connection& db, std::string_view id, std::string_view agent);
void save_header(Connection& db, const Json& header);
bool conversation_exists(Connection& db, std::string_view id);

// {header, organization} of one that must exist. Fails when they can't be read: without its project it would
// go on in another folder.
Json load_conversation(Connection& db, std::string_view id);

// An empty chat of the app; gives its id, a new one unless it is given.
std::string create_conversation(Connection& db, std::string_view account, std::string_view project,
                                std::string_view agent, std::string id = "");

// Lets the search find the conversation by its title and tags as they are now.
void index_conversation(Connection& db, std::string_view id);
std::string searchable_text(const Json& header, const Json& organization);

// The title that the person gave it, else the one that it came with.
std::string_view shown_title(const Json& header, const Json& organization,
                             std::string_view otherwise = "Untitled");

// A team's own conversations are in no list.
bool is_hidden(const Json& header);

}  // namespace store
