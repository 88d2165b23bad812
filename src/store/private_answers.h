#pragma once

#include <string_view>

#include "base/json.h"
#include "store/task_members.h"

// Answers that an agent derives from the user's mail, or from GitHub data approved for that agent, stay in
// their chat, because the user has chosen who reads them. Tasks, plans and boards are always shared.
namespace store {

inline constexpr std::string_view private_answer_placeholder = "(private; it stands in its chat)";

// Member that marks the metadata of a message or an entry of the shared memory as private. Any text in it
// counts.
inline constexpr const char* only_for = "onlyFor";

// Marks a record that contains the task's answer as private if the task is.
inline void mark_if_private(Json& record, const Json& task) {
    if (base::flag(task, task::is_private)) record[only_for] = "its chat";
}

inline bool is_private(const Json& record) {
    return !base::text(record, only_for).empty();
}

}  // namespace store
