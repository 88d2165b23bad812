#pragma once

#include <string_view>

#include "store/connection.h"

// Entries of the shared memory, the records of the table `memory`.
namespace memory {

// They part the text that keeps a run, and the prompt block reads them back.
inline constexpr std::string_view asked_mark = ": asked: ";
inline constexpr std::string_view answered_mark = " | answered: ";

// A short answer that only says what the agent cannot do: not worth remembering.
bool is_refusal_answer(std::string_view text);

// Whether a run of that project and conversation may see the entry. It never sees what its own conversation
// holds already.
bool is_visible(const Json& entry, std::string_view project, std::string_view conversation);

// All that is remembered of a project, the newest first; without one what belongs to none, or to one that is
// gone.
std::vector<store::Record> remembered(store::Connection& db, std::string_view project);

// Keeps what was asked and answered in a completed run, unless it is not worth it. A project remembers its
// last 500 runs.
void remember_run(store::Connection& db, const Json& task, std::string_view request, std::string_view answer);

}  // namespace memory
