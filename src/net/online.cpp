#include "net/online.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "base/background.h"
#include "base/files.h"
#include "net/hosts.h"

namespace net {

bool is_online() {
    if (redirected("https://example.com")) return true;  // tests bring all services along
    const auto reaches = [](int family, const auto& address) {
        const base::Descriptor socket{::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
        return socket &&
               ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    };
    sockaddr_in ipv4{};
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(443);
    ipv4.sin_addr.s_addr = htonl(0x08080808);
    sockaddr_in6 ipv6{};
    ipv6.sin6_family = AF_INET6;
    ipv6.sin6_port = htons(443);
    ipv6.sin6_addr.s6_addr[0] = 0x20;
    ipv6.sin6_addr.s6_addr[1] = 0x01;
    return reaches(AF_INET, ipv4) || reaches(AF_INET6, ipv6);
}

bool wait_for_network(const std::stop_token& stop) {
    using namespace std::chrono_literals;
    if (is_online()) return false;
    constexpr int most_seconds = 60;
    for (int second = 0; second < most_seconds && !is_online(); ++second) {
        if (!base::wait(1s, stop)) return false;
    }
    base::wait(2s, stop);  // names are found a little later
    return true;
}

}  // namespace net
