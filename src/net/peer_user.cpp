#include "net/peer_user.h"

#include <fmt/format.h>
#include <fstream>
#include <netinet/in.h>
#include <sstream>
#include <sys/socket.h>
#include <unistd.h>

namespace net {

namespace {

// Returns address and port as /proc/net/tcp lists them: "0100007F:1F90".
std::string format_endpoint(const sockaddr_in& end) {
    return fmt::format("{:08X}:{:04X}", end.sin_addr.s_addr, ntohs(end.sin_port));
}

// Whether `list` has a socket with these addresses that belongs to this user. A line describes one end.
bool is_listed(const char* list, const std::string& own, const std::string& other) {
    std::ifstream lines{list};
    for (std::string line; std::getline(lines, line);) {
        std::istringstream fields{line};
        std::string number, from, to, state, queues, timer, retries, user, timeout, inode;
        fields >> number >> from >> to;
        if (!from.ends_with(own) || !to.ends_with(other)) continue;
        fields >> state >> queues >> timer >> retries >> user >> timeout >> inode;
        // A socket closed by its program has no owner: it is listed with user 0, as for root, and inode 0.
        return inode != "0" && user == std::to_string(::getuid());
    }
    return false;
}

}  // namespace

bool is_from_this_user(int socket) {
    sockaddr_in local{}, remote{};
    socklen_t size = sizeof local;
    if (::getsockname(socket, reinterpret_cast<sockaddr*>(&local), &size) != 0) return false;
    size = sizeof remote;
    if (::getpeername(socket, reinterpret_cast<sockaddr*>(&remote), &size) != 0) return false;
    if (local.sin_family != AF_INET || remote.sin_family != AF_INET) return false;
    // The list may miss a line while other connections open and close.
    for (int tries = 0; tries < 3; ++tries) {
        for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"})
            if (is_listed(list, format_endpoint(remote), format_endpoint(local))) return true;
    }
    return false;
}

}  // namespace net
