// Tries, from within, what a confined program must not be able to do: read that file, reach that port of this
// computer, see that process. Ends with 0 when all of it was refused. Static, so that it starts without
// anything else.
#include <arpa/inet.h>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace {

bool can_read(const char* file) {
    return ::open(file, O_RDONLY) >= 0;
}

bool can_connect(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<unsigned short>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    return socket >= 0 && ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 4) return 2;
    const bool gets_out = can_read(arguments[1]) || can_connect(std::atoi(arguments[2])) ||
                          ::kill(std::atoi(arguments[3]), 0) == 0;
    return gets_out ? 1 : 0;
}
