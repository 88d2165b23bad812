#pragma once

#include "store/connection.h"

namespace health {

// A restored workspace describes the moment of its copy. Whatever was under way then is put to rest, and its
// record tells what to check; connections have to be checked before they are used again.
void settle_restored_records(store::Connection& db);

}  // namespace health
