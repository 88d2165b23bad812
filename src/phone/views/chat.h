#pragma once

#include "phone/request.h"

namespace phone {

// Returns the latest messages of an agent's chat, and the agent's work there.
net::ServerResponse chat(Computer& computer, const Request& request);

// Returns the agent's latest chats.
Json conversations(Computer& computer, const Request& request);

// Returns `requested_chat` if it is a chat of this agent, otherwise automation::find_user_chat().
std::string find_chat(store::Workspace& workspace, std::string_view agent, const std::string& requested_chat);

}  // namespace phone
