#pragma once

#include <string_view>
#include <vector>

namespace store {

// Task states for different questions.

// In progress according to the record, but without a run after a restart.
inline const std::vector<std::string_view> abandoned_task_states = {"queued", "running", "cancelling",
                                                                    "preparing-attachments"};
// Their agent, project and account can't be deleted.
inline const std::vector<std::string_view> blocking_task_states = {"queued", "running", "waiting-approval",
                                                                   "preparing-attachments"};
// Their conversation can't be deleted.
inline const std::vector<std::string_view> open_task_states = {"queued", "running", "cancelling",
                                                               "waiting-approval", "preparing-attachments"};
// Final states. All but the first mean that there is no answer.
inline const std::vector<std::string_view> ended_task_states = {"completed", "failed",  "cancelled",
                                                                "rejected",  "blocked", "interrupted"};
inline const std::vector<std::string_view> unsuccessful_task_states{ended_task_states.begin() + 1,
                                                                    ended_task_states.end()};

// Error message of an "interrupted" task.
inline constexpr const char* interrupted_run_failure =
    "Application stopped before this run completed. Review before retrying.";

}  // namespace store
