#pragma once

#include <span>

#include "providers/agent_run.h"
#include "store/connection.h"

namespace providers {

// A paragraph about this run for the agent's instructions, beside what the request itself says; often empty.
// What it says of the person's records is shown to them before they approve the run.
struct Paragraph {
    using OfRun = std::string (*)(const AgentRun& agent);
    using OfRecords = std::string (*)(store::Connection& db, const Json& task);

    constexpr Paragraph(OfRun tell) : of_run(tell) {}
    constexpr Paragraph(OfRecords tell) : of_records(tell) {}

    OfRun of_run = nullptr;
    OfRecords of_records = nullptr;
};

// What every room has to say, in the order in which the agent reads it. Handed over once, before the first
// run.
void set_paragraphs(std::span<const Paragraph> paragraphs);

// What this room has to say.
std::string tell_asked_by_agent(const AgentRun& agent);
std::string tell_switched_on(const AgentRun& agent);
std::string tell_drawn_pictures(const AgentRun& agent);
std::string tell_missing_setup(const AgentRun& agent);
std::string tell_chat_formatting(const AgentRun& agent);

std::string build_prompt_additions(const AgentRun& agent);

// What its agent would be told of the person's records if the run began now.
std::string tell_records(store::Connection& db, const Json& task);

}  // namespace providers
