#pragma once

#include <string>

namespace platform {

// Whether the system can have the person at the computer prove who they are: "available", "not-set-up"
// without a password, or "no-device" where it may not check one.
std::string proof_of_person();

}  // namespace platform
