#pragma once

#include <string_view>

#include "base/json.h"

// The content that the user approves on the phone: complete and unformatted, as on the computer. `shown` is a
// hash of it, which the phone returns with the decision to prove that the user has seen the current content.
namespace phone {

// Returns {text, rights, shown} for a run that waits. `rights` has the members of the run that determine what
// it may do, and `byProgram`: whether the agent's program itself decides what it asks for.
Json run_to_approve(const Json& task);

// Returns {text, title, subject, to, placement, at, exact, channelId, media, shown} for a post. `media` has
// all its pictures and videos.
Json post_to_approve(const Json& post);

// Message with which check_shown() fails if the user has decided on other content.
inline constexpr const char* changed_message = "This has changed meanwhile. Read it again before you decide";
void check_shown(const Json& approval, std::string_view shown);

}  // namespace phone
