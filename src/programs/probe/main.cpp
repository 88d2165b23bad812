// Tries, from inside the sandbox, what a confined program must not be able to do: read the given file,
// connect to the given local port, and see the given process. Exits with 0 if all of that was refused. Linked
// statically, so that it starts without any other file.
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
