#pragma once

#include "phone/request.h"

namespace phone {

// What was said last in an agent's chat, and what the agent does there.
net::Answer chat(Computer& computer, const Request& request);

// The agent's latest chats.
Json conversations(Computer& computer, const Request& request);

// The chat that the phone names when it is one of this agent's, else the agent's own latest one; empty when
// there is none.
std::string find_chat(store::Workspace& workspace, std::string_view agent, const std::string& wish);

}  // namespace phone
