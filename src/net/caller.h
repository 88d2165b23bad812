#pragma once

namespace net {

// Whether what is at the other end of a connection on this machine was started by the user who runs the app.
// 127.0.0.1 is open to all of them.
bool is_from_this_user(int socket);

}  // namespace net
