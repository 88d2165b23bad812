#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

namespace store {

// Appends a message to the conversation, indexes it for the search and returns its id, `requested_id` or a
// new one. `parent`: id of the message it follows, empty for the first one, nullopt for the message before
// it.
std::string append_message(Connection& db, std::string_view conversation, std::string_view role,
                           std::string_view text, const Json& metadata,
                           const std::optional<std::string>& parent = std::nullopt,
                           const std::string& requested_id = "");
bool message_exists(Connection& db, std::string_view id);

// Whether the message is from the user or an agent.
bool is_turn(const Json& message);
// Number of turns sent with a request. A summary covers the earlier ones (runs/summary.h).
inline constexpr std::size_t recent_turns = 20;

// Opens a row of `messages`. Returns null if that fails and marks the row as unreadable.
Json open_message(Connection& db, std::string_view sealed, std::int64_t row);

std::size_t count_messages(Connection& db, std::string_view conversation);

// Returns {header, organization, messages} of an existing conversation, with its messages in order. With
// `skip_unreadable`, an empty answer marked `unreadable` replaces each message that can't be read; otherwise
// that is a failure.
Json load_messages(Connection& db, std::string_view conversation, bool skip_unreadable = false);

// Like load_messages(), but returns only the newest `count` messages if there are more than four times as
// many. `earlier` is the number of those left out.
Json load_newest_messages(Connection& db, std::string_view conversation, std::size_t count,
                          bool skip_unreadable = false);

// Whether the chat began in the app. Imported ones have a current node.
bool is_native_chat(const Json& header);

// Like load_messages(), but returns only the last readable turns up to the message `end`, by default the
// newest one. Imported conversations are returned whole, with all their branches.
Json load_recent_messages(Connection& db, std::string_view conversation,
                          const std::optional<std::string>& end = std::nullopt);

// Whether `task` directly follows the answer of `last_task` in the chat, so that the agent's session can be
// resumed.
bool continues_session(Connection& db, std::string_view conversation, const Json& task,
                       std::string_view last_task);

}  // namespace store
