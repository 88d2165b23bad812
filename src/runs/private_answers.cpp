#include "runs/private_answers.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/private_answers.h"
#include "store/records.h"
#include "store/task_members.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Connection;
using store::Table;

bool is_private(Connection& db, std::string_view id) {
    const store::Record task = id.empty() ? nullptr : store::load_needed(db, Table::tasks, id);
    return task && base::flag(*task, store::task::is_private);
}

// Whether the agent knows a private answer from the chat. A run that follows a private answer is private
// itself, so checking the newest messages is enough. Answers that were stopped or failed are known as well,
// but only their runs tell whether they are private.
bool goes_on_from_private(Connection& db, const Json& task) {
    // For a team, the chat in which it was requested. A new chat may follow an imported one.
    const std::string chat{base::text(task, "originConversation", base::text(task, "contextConversationId"))};
    if (!store::conversation_exists(db, chat)) return false;
    const Json loaded = store::load_newest_messages(db, chat, store::recent_turns, true);
    std::set<std::string_view> unanswered;
    for (const Json& message : base::array(loaded, "messages")) {
        const Json& facts = base::member(message, "metadata");
        if (store::is_private(facts)) return true;
        if (base::is_text(message, "role", "user"))
            unanswered.insert(base::text(facts, "taskId"));
        else if (!base::flag(facts, "tavrelNote"))
            unanswered.erase(base::text(facts, "taskId"));
    }
    unanswered.erase(base::text(task, "id"));
    return std::ranges::any_of(unanswered, [&](std::string_view run) { return is_private(db, run); });
}

// Whether an earlier part of the same team or workflow run is private. Each part receives the answers of
// those before it.
bool was_told_in_common_work(Connection& db, const Json& task) {
    const store::Record run = store::common_work(db, task);
    return run && std::ranges::any_of(base::texts(*run, "taskIds"),
                                      [&](const std::string& part) { return is_private(db, part); });
}

}  // namespace

bool knows_private(Connection& db, const Json& task) {
    try {
        return base::flag(task, store::task::is_private) ||
               !base::array(task, "connectionBindings").empty() || goes_on_from_private(db, task) ||
               is_told_in_private(db, task) || was_told_in_common_work(db, task);
    } catch (const Failure&) {
        return true;  // unknown, so treat it as private
    }
}

void note_privacy(store::Workspace& workspace, Json& task) {
    try {
        if (knows_private(*workspace.lock(), task)) task[store::task::is_private] = true;
    } catch (const std::exception&) {
        task[store::task::is_private] = true;  // unknown, so treat it as private
    }
}

bool is_told_in_private(Connection& db, const Json& task) {
    try {
        return std::ranges::any_of(
            std::initializer_list<const char*>{"askedBy", "answeredBy"},
            [&](auto* agent) { return is_private(db, base::text(base::member(task, agent), "runId")); });
    } catch (const Failure&) {
        return true;  // unknown, so treat it as private
    }
}

}  // namespace runs
