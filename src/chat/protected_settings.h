#pragma once

#include "store/connection.h"

namespace chat {

// Settings rows that only their own window or workflow writes: fails with the sentence that names it.
void check_setting_is_open(const Json& row);

}  // namespace chat
