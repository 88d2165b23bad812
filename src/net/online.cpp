#include "net/online.h"

#include <netdb.h>
#include <sys/socket.h>

#include "base/background.h"
#include "base/files.h"
#include "net/hosts.h"
#include "net/http.h"

namespace net {

namespace {

bool has_way_to(const std::string& host) {
    const addrinfo datagrams{.ai_socktype = SOCK_DGRAM};
    addrinfo* found = nullptr;
    if (::getaddrinfo(host.c_str(), "443", &datagrams, &found) != 0) return false;
    bool has_way = false;
    for (const addrinfo* place = found; place && !has_way; place = place->ai_next) {
        const base::Descriptor socket{::socket(place->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
        has_way = socket && ::connect(socket.get(), place->ai_addr, place->ai_addrlen) == 0;
    }
    ::freeaddrinfo(found);
    return has_way;
}

}  // namespace

bool is_online() {
    constexpr const char* anybody = "https://example.com";
    if (redirected(anybody)) return true;  // tests run all services locally
    if (has_way_to("8.8.8.8") || has_way_to("2001::")) return true;
    const std::string proxy = proxy_for(*read_url(anybody)).value_or("");
    const auto address = read_url(proxy.find("://") == proxy.npos ? "http://" + proxy : proxy);
    return address && has_way_to(address->bare_host());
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
