#pragma once

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// Adds the sign-in that the user has set up for this program: the address and key of a company, or a cloud
// service. For programs that start without the user's settings; call it when the arguments are complete.
//
// Applies only to the account that uses the user's own home, and reads only from there, because a project's
// settings could send the work elsewhere.
void add_user_sign_in(platform::Program& start, const Json& account);

}  // namespace providers
