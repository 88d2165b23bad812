#pragma once

#include "store/payloads.h"

namespace store {

// A settings row as the front end may see it: without its secrets and what is too long to send each time.
// Null for a row that stays private to the back end. Whoever stores a secret in a new kind of row adds it
// here.
Record visible_setting(const Record& row);

// The rewriting alone, for an export that chooses its rows itself.
Record without_secrets(const Record& row);

}  // namespace store
