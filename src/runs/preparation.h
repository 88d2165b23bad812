#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"

namespace runs {

// What somebody wants done: the person, a schedule, another agent, or the app itself.
struct Request {
    std::string conversation;
    std::string account;  // an id, or "auto"
    std::string agent;    // empty: none
    std::string model;    // empty: what the routing gives
    std::string prompt;
    bool include_context = false;       // the conversation's earlier messages go along
    std::optional<std::string> branch;  // the last of them; none: the newest
    std::vector<std::string> depends_on;
    std::string role = "planning";
    bool include_history = false;  // passages of the project's imported chats go along
    std::size_t attachments = 0;
};

// Checks the request and stores it with all that its run needs, as a task that waits for approval. Leaves
// nothing behind when it fails.
Json prepare(store::Connection& db, const std::filesystem::path& profile, const Request& request);

// Puts `requestMessages` together again after the waiting task was changed. Does not store it.
void renew_messages(store::Connection& db, Json& task);

// Lets the task know what was said in its conversation while it waited. Does not store it.
void renew_context(store::Connection& db, Json& task);

// Lets the waiting task run with these plugins of the user's own agent program, and stores it.
void choose_plugins(store::Connection& db, Json& task, const std::vector<std::string>& names);

}  // namespace runs
