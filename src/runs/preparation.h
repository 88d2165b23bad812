#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"

namespace runs {

// Why a request may start without the person being asked.
struct Approval {
    std::string reason;
    Json record = Json::object();  // what the approval's record says beside that
};

// Work that a request goes on with.
struct Earlier {
    store::Record task;   // null when it was removed
    std::string handoff;  // what was done (handoff.h)
};

// An agent for its part in work that the person has confirmed as a whole: what it is, may do and knows is
// settled, whatever its records say by now.
struct Confirmed {
    Json agent;
    Json account;
    Json known;  // members of the task
};

// What somebody wants done: the person, a schedule, another agent, or the app itself.
struct Request {
    std::string conversation;
    std::string account;  // an id, or "auto"; create_run() also takes none, and finds who answers in the chat
    std::string agent;    // empty: none
    std::string model;    // empty: what the routing gives
    std::string prompt;
    bool include_context = false;       // the conversation's earlier messages go along
    std::optional<std::string> branch;  // the last of them; none: the newest
    std::vector<std::string> depends_on;
    std::optional<std::string> role;  // of the routing; none: planning
    bool include_history = false;     // passages of the project's imported chats go along
    std::vector<std::string> files;   // prepare_attachments() stores them, then it waits for approval

    // What was chosen for this request alone.
    std::string effort;                // empty: the agent's
    std::vector<std::string> plugins;  // of the user's own agent program; empty: the agent's
    bool without_tools = false;        // where an agent program would have had some
    bool needs_browser = false;
    bool continued = false;  // it goes on with an answer that was not complete
    bool for_task = false;   // its agent was switched to, or its tools were switched on, for this task
    std::optional<Earlier> earlier;  // it goes on where an earlier request stopped

    std::string chat_prompt;    // what the chat shows as its message; empty: the prompt
    std::string language_text;  // tells the language of the answer where others wrote the prompt
    Json messages;              // [{role, content}] in place of the conversation's; null: those
    Json attached;              // files that were stored before, as a task's record has them; null: none
    std::string id;             // of the task, for whoever has to know it before; empty: a new one

    std::optional<Confirmed> confirmed;  // in place of what `account` and `agent` name

    // The members of the task's record that tell why it runs (store/purposes.h), and what belongs to that.
    Json purpose = Json::object();

    std::optional<Approval> approval;  // it may start at once
    std::string waits_because;         // what the person reads who is asked; empty: nothing special
    bool starts_if_allowed = false;    // so, too, where the agent's rights spare the person the question
};

// Checks the request and stores it with all that its run needs, as a task that is queued or waits for
// approval. Leaves nothing behind when it fails.
Json prepare(store::Connection& db, const std::filesystem::path& profile, const Request& request);

// Lets the task know what was said in its conversation while it waited. Does not store it.
void renew_context(store::Connection& db, Json& task);

// Makes what is sent anew out of what the task's record says now. Does not store it.
void renew_messages(store::Connection& db, Json& task);

}  // namespace runs
