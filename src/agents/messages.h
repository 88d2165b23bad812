#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/failure.h"
#include "runs/queue.h"

// Messages between agents. Each one starts a run of the agent that receives it.
namespace agents {

inline constexpr std::size_t longest_text = 15'000;  // bytes; longer texts are cut off

struct Message {
    std::string to;            // id of the agent that receives it
    std::string conversation;  // empty or deleted: the agent's chat for messages from colleagues
    std::string text;
    std::string language_text;  // the user's original text; determines the language of the answer
    std::int64_t depth = 1;     // number of messages between agents that led here, including this one
    Json from;                  // {runId, agentId, conversationId, agentName}
    std::string answers;        // id of the run that asked; empty if this is not an answer
    std::vector<std::filesystem::path> files;
};

// Prepares the run. It starts at once if the rights of both agents allow it, otherwise the user is notified
// and has to approve it. `also` runs in the transaction that saves the new task. Fails with the reason.
using Also = std::function<void(store::Connection& db, const Json& task)>;
void send(store::Profile& profile, runs::Queue& queue, const Message& message, const Also& also);

// Returns why a message was not delivered, as a sentence for the user.
std::string explain_refusal(std::string_view language, const Failure& failure);

}  // namespace agents
