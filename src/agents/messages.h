#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/failure.h"
#include "runs/queue.h"

// What one agent says to another becomes a run of that agent.
namespace agents {

inline constexpr std::size_t longest_text = 15'000;  // in bytes; of a longer one the beginning

struct Message {
    std::string to;            // the agent that gets it
    std::string conversation;  // empty, or gone: where it hears from its colleagues
    std::string text;
    std::string language_text;  // what the person wrote in the beginning
    std::int64_t depth = 1;     // how many messages between agents led here, this one included
    Json from;                  // {runId, agentId, conversationId, agentName}
    std::string answers;        // the run that had asked; empty: this is no answer
    std::vector<std::filesystem::path> files;
};

// Prepares the run. It starts by itself where the rights of both agents allow it; else it waits for the
// person, who is told. `also` is stored together with the new task or not at all. Fails with the reason.
using Also = std::function<void(store::Connection& db, const Json& task)>;
void send(store::Profile& profile, runs::Queue& queue, const Message& message, const Also& also);

// Why a message did not arrive, as a sentence for the person.
std::string explain_refusal(std::string_view language, const Failure& failure);

}  // namespace agents
