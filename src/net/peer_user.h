#pragma once

namespace net {

// Whether the process at the other end of a local connection belongs to the user who runs the app. All users
// of the computer can connect to 127.0.0.1.
bool is_from_this_user(int socket);

}  // namespace net
