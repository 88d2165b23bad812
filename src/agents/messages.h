#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/failure.h"
#include "runs/queue.h"

// Messages between agents. Each one starts a run of the agent that receives it.
namespace agents {

inline constexpr std::size_t max_text_bytes = 15'000;  // longer texts are cut off

struct Message {
    std::string to;            // id of the agent that receives it
    std::string conversation;  // empty or deleted: the agent's chat for messages from colleagues
    std::string text;
    std::string language_text;  // the user's original text; determines the language of the answer
    std::int64_t depth = 1;     // number of messages between agents that led here, including this one
    Json from;                  // {runId, agentId, conversationId, agentName}
    std::string asking_run;     // id of the run that asked; empty if this is not an answer
    std::vector<std::filesystem::path> files;
};

// Prepares the run. It starts at once if the rights of both agents allow it, otherwise the user is notified
// and has to approve it. `on_task_saved` runs in the transaction that saves the new task. Fails with the
// reason.
using OnTaskSaved = std::function<void(store::Connection& db, const Json& task)>;
void send(store::Profile& profile, runs::Queue& queue, const Message& message,
          const OnTaskSaved& on_task_saved);

// Returns why a message was not delivered, as a sentence for the user.
std::string explain_delivery_failure(std::string_view language, const Failure& failure);

}  // namespace agents
