#include "runs/approval_check.h"

#include "accounts/record.h"
#include "base/failure.h"
#include "folders/work_folder.h"
#include "runs/private_answers.h"
#include "runs/request_text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/private_answers.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

std::span<const ApprovalCheck> additional_checks;

void check_account(store::Connection& db, const Json& task) {
    const auto id = base::optional_text(task, "accountId");
    if (!id) throw Failure{"Invalid account"};
    const store::Record account = store::load_record_strict(db, store::Table::accounts, *id);
    if (!account) throw Failure{"Account removed"};
    const Json& approved = base::member(task, store::task::account);
    for (const char* const name : accounts::connection_members) {
        // A setting that is absent differs from one that is null.
        if (account->contains(name) != (approved.is_object() && approved.contains(name)) ||
            base::member(*account, name) != base::member(approved, name)) {
            throw Failure{"Account configuration changed after this request. Create a new run for approval."};
        }
    }
}

std::string load_project(store::Connection& db, const Json& task) {
    const auto id = base::optional_text(task, "contextConversationId");
    if (!id) throw Failure{"Invalid conversation"};
    return std::string{base::text(store::load_conversation(db, *id)["organization"], "projectId")};
}

void check_folder(store::Connection& db, const Json& task, const std::string& project,
                  const std::filesystem::path& profile_folder) {
    const Json& approved = base::member(task, store::task::work_folder);
    if (store::may_change_files(store::rights_of_run(task))) {
        if (Json(folders::work_folder(db, project, profile_folder).string()) != approved)
            throw Failure{"The work folder changed after approval. Create a new request."};
    } else if (store::reads_project(task)) {
        const Json setting = folders::folder_setting(db, project);
        if (setting != base::member(task, "workingFolder") ||
            Json(folders::folder_for_reading(setting, profile_folder).string()) != approved) {
            throw Failure{"The working folder changed after approval preview. Create a new request."};
        }
    }
}

// Returns the id of the message that the new one follows, nullopt if that is the newest. It is an earlier one
// if the user has rewritten a message, or continues an older version of the chat.
std::optional<std::string> find_parent_message(const Json& task) {
    const bool is_same_chat =
        base::member(task, "contextConversationId") == base::member(task, "conversationId");
    return is_same_chat ? base::optional_text(task, "branch") : std::nullopt;
}

// Adds the message of the request to its conversation. Marks the task in the same transaction, so that a
// crash can't duplicate the message.
void record_message(store::Connection& db, Json& task) {
    if (!store::purpose_of(task).is_chat || is_message_in_chat(task)) return;
    Json marked = task;
    marked["userMessageFor"] = base::member(task, "id");
    Json metadata = {{"taskId", base::member(task, "id")},
                     {"accountId", base::member(task, "accountId")},
                     {"model", base::member(task, "model")},
                     {"attachments", base::member(task, "attachments")}};
    for (const char* const agent : {"askedBy", "answeredBy"}) {  // who wrote it, if not the user
        if (const Json& from = base::member(task, agent); from.is_object()) metadata[agent] = from;
    }
    if (is_request_private(db, task)) {
        marked[store::task::is_private] = true;
        store::mark_if_private(metadata, marked);
    }
    store::Savepoint savepoint{db, "request_message"};
    store::append_message(db, base::text(task, "conversationId"), "user", original_request(task), metadata,
                          find_parent_message(task));
    store::save_record(db, store::Table::tasks, marked);
    savepoint.release();
    task = std::move(marked);
}

}  // namespace

// A request can run again: on another account, with more tools, or without its session.
bool is_message_in_chat(const Json& task) {
    return !base::array(task, store::task::tried_accounts).empty() ||
           base::flag(task, store::task::restarted_for_task) || base::flag(task, store::task::continued) ||
           base::flag(task, "resumeRetry") ||
           base::member(task, "userMessageFor") == base::member(task, "id");
}

void set_approval_checks(std::span<const ApprovalCheck> checks) {
    additional_checks = checks;
}

void check_approval(providers::Run& run) {
    Json& task = run.task();
    const auto db = run.profile().workspace.lock();
    check_account(*db, task);
    check_folder(*db, task, load_project(*db, task), run.profile().folder);
    if (!base::member(task, store::task::messages).is_array()) {
        throw Failure{"This older request has no context preview. Retry with new approval before running."};
    }
    for (const ApprovalCheck check : additional_checks)
        check(*db, task);
    record_message(*db, task);
}

}  // namespace runs
