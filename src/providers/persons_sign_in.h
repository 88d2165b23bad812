#pragma once

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// Where and as whom the program signs in, as the person has set it up for themselves: a company's address and
// key, or a cloud's. For a program that is started without the person's settings, when its arguments are
// complete. It holds for the account that uses the person's own home, and comes from there alone: a project
// could send the work elsewhere.
void bring_persons_sign_in(platform::Program& start, const Json& account);

}  // namespace providers
