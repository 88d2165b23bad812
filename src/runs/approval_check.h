#pragma once

#include <span>

#include "providers/run.h"

namespace runs {

// A request is approved for the account, the folder and the messages that its preview showed, often long
// before it runs. Fails with what the person can do when any of them has changed since; else their message
// stands in the conversation, once, and the turn may start. Comes before every providers::run_turn.
void check_approval(providers::Run& run);

// Whether the message of the request stands in its conversation.
bool has_its_message(const Json& task);

// What other rooms check with it. Handed over once, before the first run.
using ApprovalCheck = void (*)(store::Connection& db, const Json& task);
void set_approval_checks(std::span<const ApprovalCheck> checks);

}  // namespace runs
