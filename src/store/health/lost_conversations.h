#pragma once

#include "store/connection.h"

namespace health {

// Messages are only ever found through their conversation. Where that is gone for good, they get a new one.
void add_lost_conversations(store::Connection& db);

}  // namespace health
