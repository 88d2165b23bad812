#pragma once

#include <span>

#include "providers/agent_run.h"
#include "store/connection.h"

namespace providers {

// Function that returns a paragraph for the agent's instructions, in addition to the request; often empty.
// Text of `of_records` comes from the user's records and is shown to the user before they approve the run.
struct Paragraph {
    using OfRun = std::string (*)(const AgentRun& agent);
    using OfRecords = std::string (*)(store::Connection& db, const Json& task);

    constexpr Paragraph(OfRun function) : of_run(function) {}
    constexpr Paragraph(OfRecords function) : of_records(function) {}

    OfRun of_run = nullptr;
    OfRecords of_records = nullptr;
};

// Sets the paragraphs from all source folders, in the order in which the agent reads them. Call once, before
// the first run.
void set_paragraphs(std::span<const Paragraph> paragraphs);

// Paragraphs from this source folder.
std::string asking_agent_note(const AgentRun& agent);
std::string temporary_tools_note(const AgentRun& agent);
std::string generated_images_note(const AgentRun& agent);
std::string missing_setup_note(const AgentRun& agent);
std::string chat_formatting_note(const AgentRun& agent);

std::string build_prompt_additions(const AgentRun& agent);

// Returns what the agent would be told from the user's records if the run began now.
std::string build_record_additions(store::Connection& db, const Json& task);

}  // namespace providers
