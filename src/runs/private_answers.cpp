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
    const store::Record task = id.empty() ? nullptr : store::load_record_strict(db, Table::tasks, id);
    return task && base::flag(*task, store::task::is_private);
}

// Whether the agent knows a private answer from the chat. A run that follows a private answer is private
// itself, so checking the newest messages is enough. Answers that were stopped or failed are known as well,
// but only their runs tell whether they are private.
bool continues_private_chat(Connection& db, const Json& task) {
    // For a team, the chat in which it was requested. A new chat may follow an imported one.
    const std::string chat{base::text(task, "originConversation", base::text(task, "contextConversationId"))};
    if (!store::conversation_exists(db, chat)) return false;
    const Json loaded = store::load_newest_messages(db, chat, store::recent_turns, true);
    std::set<std::string_view> unanswered;
    for (const Json& message : base::array(loaded, "messages")) {
        const Json& metadata = base::member(message, "metadata");
        if (store::is_private(metadata)) return true;
        if (base::text_equals(message, "role", "user"))
            unanswered.insert(base::text(metadata, "taskId"));
        else if (!base::flag(metadata, "tavrelNote"))
            unanswered.erase(base::text(metadata, "taskId"));
    }
    unanswered.erase(base::text(task, "id"));
    return std::ranges::any_of(unanswered, [&](std::string_view run) { return is_private(db, run); });
}

// Whether an earlier part of the same team or workflow run is private. Each part receives the answers of
// those before it.
bool follows_private_part(Connection& db, const Json& task) {
    const store::Record run = store::load_parent_run(db, task);
    return run && std::ranges::any_of(base::texts(*run, "taskIds"),
                                      [&](const std::string& part) { return is_private(db, part); });
}

}  // namespace

bool is_answer_private(Connection& db, const Json& task) {
    try {
        return base::flag(task, store::task::is_private) ||
               !base::array(task, "connectionBindings").empty() || continues_private_chat(db, task) ||
               is_request_private(db, task) || follows_private_part(db, task);
    } catch (const Failure&) {
        return true;  // unknown, so treat it as private
    }
}

void mark_private_answer(store::Workspace& workspace, Json& task) {
    try {
        if (is_answer_private(*workspace.lock(), task)) task[store::task::is_private] = true;
    } catch (const std::exception&) {
        task[store::task::is_private] = true;  // unknown, so treat it as private
    }
}

bool is_request_private(Connection& db, const Json& task) {
    try {
        return std::ranges::any_of(
            std::initializer_list<const char*>{"askedBy", "answeredBy"},
            [&](auto* agent) { return is_private(db, base::text(base::member(task, agent), "runId")); });
    } catch (const Failure&) {
        return true;  // unknown, so treat it as private
    }
}

}  // namespace runs
