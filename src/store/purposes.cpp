#include "store/purposes.h"

#include <algorithm>

#include "store/quick_record.h"

namespace store {

namespace {

// If a task has several marks, the first row applies.
constexpr Purpose purposes[] = {
    // Summarizes a conversation for the shared memory.
    {.mark = "memorySummary",
     .is_chat = false,
     .answers_in_chat = false,
     .has_tools = false,
     .may_continue = false,
     .is_followed_up = false,
     .is_announced = false,
     .is_preemptible = true,
     .is_work = false,
     .automatic_work_name = "summaries",
     .chat = Purpose::none},
    // Reviews another run's answer as an advisor.
    {.mark = "reviewOf",
     .is_chat = false,
     .may_continue = false,
     .is_followed_up = false,
     .title = "review",
     .is_work = false,
     .automatic_work_name = "reviews",
     .chat = Purpose::none},
    // Does one member's part of a team's work.
    {.mark = "teamStage",
     .may_continue = false,
     .is_part = true,
     .fallback_accounts = "teamBackups",
     .chat = Purpose::none},
    // A question from another agent, in a separate chat for such questions.
    {.mark = "askedBy",
     .automatic_work_name = "colleagues",
     .starts_without_approval = false,
     .chat = Purpose::colleagues},
    // The answer to such a question, in the chat of the agent that asked.
    {.mark = "askDepth", .automatic_work_name = "colleagues", .starts_without_approval = false},
    // A step of a workflow, which notifies the user itself. Steps of a workflow that started automatically
    // are not in the list of chats.
    {.mark = "workflowByItself", .is_announced = false, .chat = Purpose::reports},
    {.mark = "workflowRunId", .is_announced = false},
    // A scheduled check without news.
    {.mark = "quiet", .is_followed_up = false, .is_announced = false, .chat = Purpose::reports},
    // A run started by a schedule.
    {.mark = "scheduleId", .chat = Purpose::reports},
};

constexpr Purpose default_purpose;

bool is_set(const Json& mark) {
    return !mark.is_null() && mark != false && mark != 0;
}

template <class Read>
const Purpose& find_purpose(Read&& read) {
    const Purpose* const found =
        std::ranges::find_if(purposes, [&](const Purpose& purpose) { return is_set(read(purpose.mark)); });
    return found == std::end(purposes) ? default_purpose : *found;
}

}  // namespace

const Purpose& purpose_of(const Json& task) {
    return find_purpose([&](const char* mark) -> const Json& { return base::member(task, mark); });
}

const Purpose& read_purpose(const QuickRecord& task) {
    return find_purpose([&](const char* mark) { return task.value(mark); });
}

}  // namespace store
