#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"

namespace runs {

// The reason why a request may start without asking the user.
struct Approval {
    std::string reason;
    Json record = Json::object();  // further members of the approval record
};

// Earlier work that a request continues.
struct EarlierWork {
    store::Record task;   // null if it was deleted
    std::string handoff;  // description of its progress (handoff.h)
};

// An agent that does its part of work which the user has confirmed as a whole. Its settings, rights and
// knowledge are those that were confirmed, even if its records have changed since.
struct ConfirmedAgent {
    Json agent;
    Json account;
    Json task_members;
};

// A request to an agent. It comes from the user, a schedule, another agent or the app itself.
struct Request {
    std::string conversation;
    std::string account;       // id or "auto"; if empty, create_run() finds out who answers in the chat
    bool any_account = false;  // nobody chose the account, so another one may take its place
    std::string agent;         // empty: none
    std::string model;         // empty: chosen by the routing
    std::string prompt;
    bool include_context = false;       // send the conversation's earlier messages
    std::optional<std::string> branch;  // the last of them; nullopt: the newest
    std::vector<std::string> depends_on;
    std::optional<std::string> role;  // for the routing; nullopt: planning
    bool include_history = false;     // send passages of the project's imported chats
    std::vector<std::string> files;   // stored by prepare_attachments(), before the approval

    // Options chosen for this request only.
    std::string effort;                // empty: the agent's
    std::vector<std::string> plugins;  // of the user's agent program; empty: the agent's
    bool without_tools = false;        // agent programs get no tools
    bool needs_browser = false;
    bool continued = false;              // continues an incomplete answer
    bool restarted_for_task = false;     // repeats a request with tools enabled only for it
    std::optional<EarlierWork> earlier;  // earlier request to continue

    std::string chat_prompt;    // message shown in the chat; empty: the prompt
    std::string language_text;  // determines the answer's language if the user didn't write the prompt
    Json messages;              // [{role, content}]; null: those of the conversation
    Json stored_files;          // entries of files that are already stored; null: none
    std::string id;             // of the task, if it must be known before; empty: a new one

    std::optional<ConfirmedAgent> confirmed;  // replaces `account` and `agent`

    // The members of the task that tell why it runs (store/purposes.h), and related data.
    Json purpose = Json::object();

    std::optional<Approval> approval;  // permits the task to start at once
    std::string waiting_reason;        // shown to the user with the approval request; may be empty
    bool starts_if_allowed = false;    // start without approval if the agent's rights permit it
};

// Checks the request and saves it as a task, with everything that its run needs. The task is queued or waits
// for approval. Leaves nothing behind if it throws.
Json prepare(store::Connection& db, const std::filesystem::path& profile, const Request& request);

// Adds messages to the task that its conversation has received while it waited. Doesn't save it.
void refresh_context(store::Connection& db, Json& task);

// Reassembles the messages for the model from the current data of the task. Doesn't save it.
void rebuild_messages(store::Connection& db, Json& task);

}  // namespace runs
