#pragma once

#include <string_view>

#include "base/json.h"
#include "store/task_members.h"

// What an agent has made of the person's mail, or of GitHub data that they approved for it, stays in its
// chat: the person has chosen who reads it. Tasks, plans and boards are shared, whatever was read before.
namespace store {

inline constexpr std::string_view private_answer = "(private; it stands in its chat)";

// In the facts of a message, or an entry of the shared memory. Any text there counts.
inline constexpr const char* only_for = "onlyFor";

// Marks what holds an answer of the task, where that is private.
inline void keep_private(Json& record, const Json& task) {
    if (base::flag(task, task::is_private)) record[only_for] = "its chat";
}

inline bool is_private(const Json& record) {
    return !base::text(record, only_for).empty();
}

}  // namespace store
