#pragma once

#include <string_view>

#include "store/connection.h"

// Entries of the shared memory, the records of the table `memory`.
namespace memory {

// Separators in the text of a run's entry, before the request and the answer. The prompt section
// (shared_memory.h) splits the text at them.
inline constexpr std::string_view asked_mark = ": asked: ";
inline constexpr std::string_view answered_mark = " | answered: ";

// Whether the text is a short answer that only says what the agent can't do. Such answers are not worth
// remembering.
bool is_refusal_answer(std::string_view text);

// Whether a run of this project and conversation may see the entry. Entries from the conversation itself are
// hidden, because the run already has their content.
bool is_visible(const Json& entry, std::string_view project, std::string_view conversation);

// Returns all entries of the project, newest first. Without a project, returns those that belong to none or
// to a deleted one.
std::vector<store::Record> load_project_entries(store::Connection& db, std::string_view project);

// Saves the request and answer of a completed run, unless the answer is a refusal or not meant for the chat.
// Keeps the last 500 runs of each project.
void remember_run(store::Connection& db, const Json& task, std::string_view request, std::string_view answer);

}  // namespace memory
