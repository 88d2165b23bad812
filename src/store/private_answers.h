#pragma once

#include <string_view>

#include "base/json.h"

// What an agent has made of the person's mail, or of GitHub data that they approved for it, stays in its
// chat: the person has chosen who reads it. Only tasks, plans and the cards of boards are read by that agent
// elsewhere, too, and what it answers then is as private.
namespace store {

inline constexpr std::string_view private_answer = "(private; it stands in its chat)";

// In the facts of a message, an entry of the shared memory, a task or a card: whose private words it holds.
inline constexpr const char* only_for = "onlyFor";

// Marks what holds an answer of the task, where that is private.
void keep_private(Json& record, const Json& task);

// `mark`: the record's `only_for`
inline bool may_read(std::string_view mark, std::string_view agent) {
    return mark.empty() || mark == agent;
}

}  // namespace store
