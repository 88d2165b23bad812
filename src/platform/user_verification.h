#pragma once

#include <string>

namespace platform {

// Whether the system can verify the user's identity by password: "available", "not-set-up" (no password) or
// "no-device" (passwords can't be checked).
std::string user_verification_status();

}  // namespace platform
