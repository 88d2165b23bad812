#pragma once

#include <string_view>

#include "base/json.h"

// What a person approves on the phone is what they see there: plain and whole, as on the computer. The
// answer brings back `shown`, by which it is known that they saw what is there now.
namespace phone {

// Of a run that waits: {text, rights, shown}. `rights` are the members of the run from which the page says
// what it may do, and `byProgram`, which tells that the agent's program decides by itself what it asks for.
Json run_to_approve(const Json& task);

// Of a post, with all its pictures and videos: {text, title, subject, to, at, exact, media, shown}.
Json post_to_approve(const Json& post);

// Fails when the answer was given to something else.
inline constexpr const char* has_changed = "This has changed meanwhile. Read it again before you decide";
void check_shown(const Json& approval, std::string_view shown);

}  // namespace phone
