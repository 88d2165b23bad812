#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"
#include "store/row_list.h"

namespace store {

// Metadata of a conversation for lists, without its messages.
struct Conversation {
    std::int64_t row;
    std::string id;
    std::string account;
    std::string provider;
    Record header;        // written by the chat or the import
    Record organization;  // the user's settings for it (organization.h)
    // Values that every list filters or sorts by.
    double time;
    bool is_hidden;
    bool is_archived;
    bool is_pinned;
    std::string problem;  // why its records can't be opened; lists then omit it
};

// All readable conversations, oldest first. Cached in the connection and updated from the rows written since,
// so callers can take the list and release the lock before they search it.
struct ReadableConversations {
    std::shared_ptr<const RowList<Conversation>> conversations;
    std::size_t omitted = 0;
};
ReadableConversations readable_conversations(Connection& db);

Record load_header(Connection& db, std::string_view id);  // null if missing or unreadable
// Like load_header(), but only for a chat that the agent leads itself. Returns null for others, including
// imported ones that it continues and its part of a team's work.
Record load_agent_chat_header(Connection& db, std::string_view id, std::string_view agent);
void save_header(Connection& db, const Json& header);
bool conversation_exists(Connection& db, std::string_view id);

// Returns {header, organization} of an existing conversation. Fails if either can't be read: without its
// project, the next run would work in another folder.
Json load_conversation(Connection& db, std::string_view id);

// Creates an empty chat and returns its id, which is new unless `id` is given.
std::string create_conversation(Connection& db, std::string_view account, std::string_view project,
                                std::string_view agent, std::string id = "");

// Updates the conversation's title and tags in the search index.
void index_conversation(Connection& db, std::string_view id);
std::string searchable_text(const Json& header, const Json& organization);

// Returns the title that the user gave it, otherwise the original one.
std::string_view shown_title(const Json& header, const Json& organization,
                             std::string_view fallback = "Untitled");

// Whether lists omit the conversation, as they do for the internal ones of a team.
bool is_hidden(const Json& header);

}  // namespace store
