#pragma once

#include <string_view>
#include <vector>

namespace store {

// Which tasks count as busy depends on the question.

// A start finds them without their run.
inline const std::vector<std::string_view> abandoned_task_states = {"queued", "running", "cancelling",
                                                                    "preparing-attachments"};
// They keep their agent, project or account from being deleted.
inline const std::vector<std::string_view> holding_task_states = {"queued", "running", "waiting-approval",
                                                                  "preparing-attachments"};
// They keep their conversation from being deleted.
inline const std::vector<std::string_view> open_task_states = {"queued", "running", "cancelling",
                                                               "waiting-approval", "preparing-attachments"};
// Nothing more comes of them by itself. All but the first have no answer.
inline const std::vector<std::string_view> ended_task_states = {"completed", "failed",  "cancelled",
                                                                "rejected",  "blocked", "interrupted"};
inline const std::vector<std::string_view> fruitless_task_states{ended_task_states.begin() + 1,
                                                                 ended_task_states.end()};

// Why a task is "interrupted".
inline constexpr const char* interrupted_run =
    "Application stopped before this run completed. Review before retrying.";

}  // namespace store
