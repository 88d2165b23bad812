#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace store {

// Adds a message at the end of the conversation and to the search; gives its id.
std::string append_message(Connection& db, std::string_view conversation, std::string_view role,
                           std::string_view text, const Json& metadata);

std::size_t count_messages(Connection& db, std::string_view conversation);

// {header, organization, messages}, the messages in order. The conversation must exist.
Json load_messages(Connection& db, std::string_view conversation);

// The same with the newest 20 turns only, for a chat that began in the app. Imported histories can branch, so
// they always come whole.
Json load_recent_messages(Connection& db, std::string_view conversation);

// Whether the chat goes on right after what this task of an agent's session answered, so that the session
// can be resumed for `task`.
bool continues_session(Connection& db, std::string_view conversation, const Json& task,
                       std::string_view last_task);

}  // namespace store
