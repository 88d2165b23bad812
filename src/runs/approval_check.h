#pragma once

#include <span>

#include "providers/run.h"

namespace runs {

// Checks that the account and the folder have not changed since the user approved the request, often long
// ago, and that it has the approved messages. If so, adds the user's message to the conversation, once.
// Otherwise throws with what the user can do. Call before each providers::run_turn().
void check_approval(providers::Run& run);

// Whether the message of the request is already in its conversation.
bool is_message_in_chat(const Json& task);

// Additional checks of other folders. Set them once, before the first run.
using ApprovalCheck = void (*)(store::Connection& db, const Json& task);
void set_approval_checks(std::span<const ApprovalCheck> checks);

}  // namespace runs
