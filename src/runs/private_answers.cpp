#include "runs/private_answers.h"

#include <algorithm>

#include "base/text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/private_answers.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

using store::Connection;
using store::Table;

// Whoever goes on after a private answer knows it, so the newest messages tell of all before them.
bool goes_on_from_private(Connection& db, const Json& task) {
    const std::string_view chat = base::text(task, "conversationId");
    if (!store::conversation_exists(db, chat)) return false;
    const Json loaded = store::load_newest_messages(db, chat, store::recent_turns, true);
    return std::ranges::any_of(base::array(loaded, "messages"), [](const Json& message) {
        return !base::text(base::member(message, "metadata"), store::only_for).empty();
    });
}

bool is_private(Connection& db, std::string_view id) {
    const store::Record task = id.empty() ? nullptr : store::load_needed(db, Table::tasks, id);
    return task && base::flag(*task, store::task::is_private);
}

bool was_told_by_colleague(Connection& db, const Json& task) {
    return std::ranges::any_of(std::initializer_list<const char*>{"askedBy", "answeredBy"}, [&](auto* agent) {
        return is_private(db, base::text(base::member(task, agent), "runId"));
    });
}

bool was_told_in_team(Connection& db, const Json& task) {
    const std::string_view id = base::text(task, "teamRunId");
    const store::Record team = id.empty() ? nullptr : store::load_needed(db, Table::settings, id);
    return team && std::ranges::any_of(base::texts(*team, "taskIds"),
                                       [&](const std::string& member) { return is_private(db, member); });
}

}  // namespace

void note_privacy(store::Workspace& workspace, Json& task) {
    bool is_so =
        base::flag(task, store::task::is_private) || !base::array(task, "connectionBindings").empty();
    try {
        const auto db = workspace.lock();
        is_so = is_so || goes_on_from_private(*db, task) || was_told_by_colleague(*db, task) ||
                was_told_in_team(*db, task);
    } catch (const std::exception&) {
        is_so = true;  // nobody can tell
    }
    if (is_so) task[store::task::is_private] = true;
}

}  // namespace runs
