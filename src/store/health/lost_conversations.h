#pragma once

#include "store/connection.h"

namespace health {

// Creates a conversation for messages whose own one is lost, since messages can only be found through their
// conversation.
void add_lost_conversations(store::Connection& db);

}  // namespace health
