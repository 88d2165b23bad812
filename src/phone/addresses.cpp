#include "phone/addresses.h"

#include <arpa/inet.h>
#include <cstdint>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/files.h"

namespace phone {

namespace {

struct Range {
    std::uint32_t first;
    int bits;

    bool has(std::uint32_t address) const { return (address ^ first) >> (32 - bits) == 0; }
};
constexpr Range loopback{0x7F000000, 8};
constexpr Range tailscale{0x64400000, 10};                                        // 100.64.0.0
constexpr Range homes[] = {{0x0A000000, 8}, {0xAC100000, 12}, {0xC0A80000, 16}};  // 10, 172.16, 192.168

std::optional<std::uint32_t> read_address(const std::string& text) {
    in_addr address{};
    if (::inet_pton(AF_INET, text.c_str(), &address) != 1) return std::nullopt;
    return ntohl(address.s_addr);
}

// Returns the address from which this computer would connect to `other`. Sends nothing.
std::optional<std::string> own_address_towards(const char* other, int port) {
    const base::Descriptor socket{::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(static_cast<std::uint16_t>(port));
    ::inet_pton(AF_INET, other, &place.sin_addr);
    socklen_t size = sizeof place;
    auto* const address = reinterpret_cast<sockaddr*>(&place);
    if (::connect(socket.get(), address, size) != 0 || ::getsockname(socket.get(), address, &size) != 0)
        return std::nullopt;
    char text[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &place.sin_addr, text, sizeof text);
}

std::optional<std::string> find_lan_address() {
    return own_address_towards("192.168.0.1", 80);
}

}  // namespace

std::optional<std::string> lan_phone_url(int port) {
    const auto address = find_lan_address();
    if (!address) return std::nullopt;
    return fmt::format("http://{}:{}", *address, port);
}

std::optional<std::string> tailscale_phone_url(int port) {
    const auto address = own_address_towards("100.100.100.100", 53);
    if (!address || !tailscale.has(read_address(*address).value_or(0))) return std::nullopt;
    return fmt::format("http://{}:{}", *address, port);
}

std::optional<std::string> home_network() {
    const auto text = find_lan_address();
    const auto address = text ? read_address(*text) : std::nullopt;
    if (!address) return std::nullopt;
    for (const Range& home : homes)
        if (home.has(*address)) return text->substr(0, text->rfind('.'));
    return std::nullopt;
}

bool may_call(std::string_view peer) {
    constexpr std::string_view mapped = "::ffff:";
    if (peer == "::1") return true;
    const auto address = read_address(std::string{peer.substr(peer.starts_with(mapped) ? mapped.size() : 0)});
    return address && (loopback.has(*address) || tailscale.has(*address));
}

}  // namespace phone
