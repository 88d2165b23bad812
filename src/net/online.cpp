#include "net/online.h"

#include <netdb.h>
#include <sys/socket.h>

#include "base/background.h"
#include "base/files.h"
#include "net/hosts.h"
#include "net/http.h"

namespace net {

namespace {

bool has_route_to(const std::string& host) {
    const addrinfo datagrams{.ai_socktype = SOCK_DGRAM};
    addrinfo* addresses = nullptr;
    if (::getaddrinfo(host.c_str(), "443", &datagrams, &addresses) != 0) return false;
    bool has_route = false;
    for (const addrinfo* address = addresses; address && !has_route; address = address->ai_next) {
        const base::Descriptor socket{::socket(address->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
        has_route = socket && ::connect(socket.get(), address->ai_addr, address->ai_addrlen) == 0;
    }
    ::freeaddrinfo(addresses);
    return has_route;
}

}  // namespace

bool is_online() {
    constexpr const char* example_url = "https://example.com";
    if (test_redirect(example_url)) return true;  // tests run all services locally
    if (has_route_to("8.8.8.8") || has_route_to("2001::")) return true;
    const std::string proxy = proxy_for(*parse_url(example_url)).value_or("");
    const auto address = parse_url(proxy.find("://") == proxy.npos ? "http://" + proxy : proxy);
    return address && has_route_to(address->bare_host());
}

bool wait_for_network(const std::stop_token& stop) {
    using namespace std::chrono_literals;
    if (is_online()) return false;
    const auto end = std::chrono::steady_clock::now() + 60s;
    while (std::chrono::steady_clock::now() < end && !is_online()) {
        if (!base::wait(1s, stop)) return false;
    }
    base::wait(2s, stop);  // DNS works a little later
    return true;
}

}  // namespace net
