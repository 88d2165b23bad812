#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

namespace store {

// Adds a message at the end of the conversation and to the search; gives its id. It follows the one before
// it, unless `parent` names another; an empty parent is the beginning. An empty `wished` is a new id.
std::string append_message(Connection& db, std::string_view conversation, std::string_view role,
                           std::string_view text, const Json& metadata,
                           const std::optional<std::string>& parent = std::nullopt,
                           const std::string& wished = "");
bool message_exists(Connection& db, std::string_view id);

// What was said, by the person or an agent.
bool is_turn(const Json& message);
// So many of them go along with a request. What was before stands in a summary (runs/summary.h).
inline constexpr std::size_t recent_turns = 20;

// A row of `messages`; null when it can't be read, which keeps nobody from the others.
Json open_message(Connection& db, std::string_view sealed, std::int64_t row);

std::size_t count_messages(Connection& db, std::string_view conversation);

// {header, organization, messages}, the messages in order. The conversation must exist. With `pass_over` an
// empty answer that is `unreadable` stands in the place of each message that can't be read.
Json load_messages(Connection& db, std::string_view conversation, bool pass_over = false);

// The same with the newest messages only, where there are many more than `enough`; `earlier` says how many
// are left out.
Json load_newest_messages(Connection& db, std::string_view conversation, std::size_t enough,
                          bool pass_over = false);

// A chat that began in the app. Others were imported and have a current node.
bool is_plain_chat(const Json& header);

// The same with the recent turns only that can be read and that lead to the message `end`, or to the newest
// one, for a plain chat. Imported histories always come whole, with all their ways.
Json load_recent_messages(Connection& db, std::string_view conversation,
                          const std::optional<std::string>& end = std::nullopt);

// Whether the chat goes on right after what this task of an agent's session answered, so that the session
// can be resumed for `task`.
bool continues_session(Connection& db, std::string_view conversation, const Json& task,
                       std::string_view last_task);

}  // namespace store
