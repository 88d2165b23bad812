#include "runs/new_run.h"

#include <algorithm>
#include <set>

#include "accounts/methods.h"
#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "providers/steering.h"
#include "runs/attachments.h"
#include "runs/chat_account.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/handoff.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

// Returns what the earlier run changed. Changes since its end were made by the user or others.
std::vector<restore_points::Change> own_changes(store::Profile& profile, const Json& task) {
    std::vector<restore_points::Change> changed = changed_files(profile.folder, task);
    if (base::flag(task, "changesUnknown") || task.contains("changesError")) return changed;
    std::set<std::string, std::less<>> own;
    for (const Json& change : base::array(task, "changes"))
        own.emplace(base::text(change, "path"));
    std::erase_if(changed, [&](const auto& one) { return !own.contains(base::valid_utf8(one.path)); });
    return changed;
}

// Loads the earlier run and describes its progress. Call without the workspace lock, since it reads the files
// that the run changed.
std::optional<EarlierWork> load_earlier_work(store::Profile& profile, const std::string& id) {
    if (id.empty()) return std::nullopt;
    const Record task = store::load_record_strict(*profile.workspace.lock(), Table::tasks, id);
    if (!task || !base::trim(base::text(*task, "handoff")).empty()) return EarlierWork{task, {}};
    return EarlierWork{task, progress_text(*task, own_changes(profile, *task))};
}

void save_language(Connection& db, const std::string& language) {
    if (!base::is_language(language)) return;
    const Record row = store::load_record(db, Table::settings, "ui-language");
    if (row && base::text_equals(*row, "language", language)) return;
    store::force_save_record(db, Table::settings,
                             {{"id", "ui-language"}, {"kind", "ui-language"}, {"language", language}});
}

// Agents are listed in the order of the last messages to them.
void move_agent_to_front(Connection& db, const std::string& agent) {
    if (agent.empty() || !store::has_record(db, Table::agents, agent)) return;
    const Record row = store::load_record(db, Table::settings, "agent-order");
    Json order = row ? *row : Json{{"id", "agent-order"}};
    std::vector<std::string> ids = base::texts(order, "ids");
    if (!ids.empty() && ids.front() == agent) return;
    std::erase(ids, agent);
    ids.insert(ids.begin(), agent);
    order["ids"] = ids;
    store::force_save_record(db, Table::settings, order);
}

// Saves the interface language and the order of agents. The request is sent even if that fails.
void save_preferences(Connection& db, const NewRun& run) {
    const Request& request = run.request;
    try {
        save_language(db, run.language);
        if (!request.role && !request.continued && request.depends_on.empty())
            move_agent_to_front(db, request.agent);
    } catch (const Failure&) {
        // The next request tries again.
    }
}

// Whether the task started with this account. If the account reached its limit, another one has continued.
bool started_on_account(const Json& task, const std::string& account) {
    return base::text_equals(task, "accountId", account) ||
           std::ranges::count(base::array(task, store::task::tried_accounts), Json(account)) > 0;
}

Record find_running_chat(Connection& db, const Request& request) {
    const std::vector<Record> running = store::find_records(
        db, Table::tasks,
        {.statuses = {"running"}, .conversation = request.conversation, .agent = request.agent});
    const auto found = std::find_if(running.rbegin(), running.rend(), [&](const Record& task) {
        return (request.any_account || started_on_account(*task, request.account)) &&
               store::purpose_of(*task).is_chat;
    });
    return found == running.rend() ? nullptr : *found;
}

// Whether earlier messages are still waiting. They have to be answered first.
bool has_waiting_message(Connection& db, const Request& request) {
    return std::ranges::any_of(store::find_records(db, Table::tasks,
                                                   {.statuses = {"queued", "preparing-attachments"},
                                                    .conversation = request.conversation}),
                               [](const Record& task) { return store::purpose_of(*task).is_chat; });
}

// Passes the message to a task that is already running, and returns it. null if the message needs a run of
// its own.
Json steer(Connection& db, const Request& request) {
    if (!request.files.empty() || !request.stored_files.empty() || request.branch || request.role ||
        request.continued || request.earlier || !request.purpose.empty() || !request.chat_prompt.empty() ||
        !request.plugins.empty() || !request.depends_on.empty() || request.conversation.empty() ||
        base::trim(request.prompt).empty())
        return nullptr;
    const Record agent = store::load_record(db, Table::agents, request.agent);
    if (!agent || !automatic_start_reason(*agent)) return nullptr;
    const Record running = find_running_chat(db, request);
    if (!running || has_waiting_message(db, request)) return nullptr;
    // Save the message first: the agent must not act on one that the conversation lacks.
    store::Savepoint savepoint{db, "steering"};
    store::append_message(
        db, request.conversation, "user", request.prompt,
        {{"followUpOf", base::member(*running, "id")}, {"accountId", base::member(*running, "accountId")}},
        std::nullopt, request.id);
    if (!providers::steer(base::text(*running, "id"), request.prompt)) return nullptr;
    savepoint.release();
    Json task = store::summarize_task(*running);
    task["steered"] = true;
    return task;
}

// Returns the branch at which the earlier message was to be added, if it never reached the chat.
std::optional<std::string> branch_of_unsent_message(const Json& earlier, const Request& request) {
    const bool is_in_chat = !base::member(earlier, "userMessageFor").is_null();
    const bool is_there = base::text_equals(earlier, "contextConversationId", request.conversation);
    return is_there && !is_in_chat ? base::optional_text(earlier, "branch") : std::nullopt;
}

// Reuses the stored files of the earlier request if they are the same. A marketing agent also gets the
// originals, which are in the media library.
void reuse_files(const std::filesystem::path& profile, const Json& earlier, Request& request) {
    const Json& stored = base::array(earlier, "attachments");
    std::vector<std::string> paths;
    for (const Json& file : stored)
        paths.emplace_back(base::text(file, "path"));
    if (request.files != paths) return;
    if (const Paths waiting_files = files_before_approval(profile, earlier); !waiting_files.empty()) {
        request.files = {waiting_files.begin(), waiting_files.end()};
        return;
    }
    std::error_code error;
    const auto is_there = [&](const std::string& path) { return std::filesystem::exists(path, error); };
    if (!std::ranges::all_of(paths, is_there)) return;
    request.stored_files = stored;
    if (const Json& media = base::array(earlier, "mediaChatAssets"); !media.empty())
        request.purpose["mediaChatAssets"] = media;
    request.files.clear();
}

// Turns the request into a retry of an earlier one, whose text may have been changed. If the answer came in
// parts, only the one that broke off is repeated, so that no work is done twice.
void make_retry(const std::filesystem::path& profile, const Json& earlier, Request& request) {
    const std::string user_text = request.prompt;
    const bool is_same = user_text == original_request(earlier);
    if (is_same) request.purpose = request_origin(earlier);
    // A schedule that may only make suggestions still gets no tools.
    request.without_tools = request.purpose.contains("scheduleId") && base::flag(earlier, "quick");
    if (!request.branch) request.branch = branch_of_unsent_message(earlier, request);
    if (!request.files.empty()) reuse_files(profile, earlier, request);
    const bool is_part = base::flag(earlier, store::task::continued);
    if (!is_same || store::purpose_of(earlier).is_part ||
        (is_part && base::text_equals(earlier, "status", "completed"))) {
        request.prompt += received_context(earlier);
    } else {
        request.prompt = base::text(earlier, "prompt");
        request.continued = is_part;
        if (is_part) request.purpose.update(earlier_parts(earlier));
        if (const Json& before = base::member(earlier, "continuedFrom"); !before.is_null())
            request.purpose["continuedFrom"] = before;
    }
    if (request.prompt == user_text) return;
    request.chat_prompt = user_text;
    if (base::flag(earlier, store::task::is_private)) request.purpose[store::task::is_private] = true;
}

// Fills in who answers if the request doesn't name an account.
void choose_account(Connection& db, Request& request) {
    if (!request.account.empty()) {
        request.any_account = request.account == "auto";
        return;
    }
    const Record agent = store::load_record(db, Table::agents, request.agent);
    const bool has_files = !request.files.empty() || !request.stored_files.is_null();
    ChatAccount chat_account =
        choose_chat_account(db, agent ? *agent : Json(), request.conversation, has_files);
    request.account = std::move(chat_account.account);
    request.model = std::move(chat_account.model);
    request.effort = std::move(chat_account.effort);
    // Agent programs search imported chats themselves.
    const Record account = store::load_record(db, Table::accounts, request.account);
    request.include_history &= !(account && accounts::method_of(*account).agent);
    request.any_account = !chat_account.is_chosen;
}

// Whether the message is the first of its conversation. An imported one is continued in a new conversation.
bool is_first_message(Connection& db, const std::string& id) {
    const Record header = store::load_header(db, id);
    return (header && base::text_equals(*header, "type", "imported")) || store::count_messages(db, id) == 0;
}

}  // namespace

Json create_run(store::Profile& profile, Queue& queue, const NewRun& run) {
    Request request = run.request;
    request.earlier = load_earlier_work(profile, run.continue_from);
    request.starts_if_allowed = true;
    Json task;
    {
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "create_run"};
        save_preferences(*db, run);
        if (const Record earlier = store::load_record_strict(*db, Table::tasks, run.retry_of))
            make_retry(profile.folder, *earlier, request);
        choose_account(*db, request);
        task = steer(*db, request);
        if (task.is_null()) {
            request.without_tools |= run.quick && is_first_message(*db, request.conversation);
            task = prepare(*db, profile.folder, request);
        }
        savepoint.release();
    }
    if (base::flag(task, "steered")) return task;
    if (request.files.empty()) {
        if (base::text_equals(task, "status", "queued")) queue.start_next();
        return task;
    }
    const Paths files{request.files.begin(), request.files.end()};
    const std::string id{base::text(task, "id")};
    try {
        task = prepare_attachments(profile, std::move(task), files);
    } catch (const std::exception&) {
        queue.start_next();  // others may have waited for this task
        const Record stored = store::load_record(*profile.workspace.lock(), Table::tasks, id);
        if (stored && base::text_equals(*stored, "status", "cancelled")) return *stored;  // not an error
        throw;
    }
    return start_if_allowed(profile, queue, task);
}

}  // namespace runs
