#pragma once

#include <string_view>

#include "store/connection.h"

// Later runs learn from short notes in the shared memory who was asked what, and what was answered.
namespace runs {

// Keeps the note of a finished run, if its answer is worth one, and the last 500 of its project.
void keep_digest(store::Connection& db, const Json& task);

// A short answer that only says that the agent could not do it.
bool is_refusal(std::string_view answer);

// Between these stands the request, after the second one the answer.
inline constexpr std::string_view digest_asked = ": asked: ";
inline constexpr std::string_view digest_answered = " | answered: ";

}  // namespace runs
