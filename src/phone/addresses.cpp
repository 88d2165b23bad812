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

    bool contains(std::uint32_t address) const { return (address ^ first) >> (32 - bits) == 0; }
};
constexpr Range loopback{0x7F000000, 8};
constexpr Range tailscale{0x64400000, 10};  // 100.64.0.0
constexpr Range private_ranges[] = {
    {0x0A000000, 8}, {0xAC100000, 12}, {0xC0A80000, 16}};  // 10, 172.16, 192.168

std::optional<std::uint32_t> parse_ip_address(const std::string& text) {
    in_addr address{};
    if (::inet_pton(AF_INET, text.c_str(), &address) != 1) return std::nullopt;
    return ntohl(address.s_addr);
}

// Returns the address from which this computer would connect to `other`. Sends nothing.
std::optional<std::string> find_local_address(const char* other, int port) {
    const base::Descriptor socket{::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
    sockaddr_in socket_address{};
    socket_address.sin_family = AF_INET;
    socket_address.sin_port = htons(static_cast<std::uint16_t>(port));
    ::inet_pton(AF_INET, other, &socket_address.sin_addr);
    socklen_t size = sizeof socket_address;
    auto* const address = reinterpret_cast<sockaddr*>(&socket_address);
    if (::connect(socket.get(), address, size) != 0 || ::getsockname(socket.get(), address, &size) != 0)
        return std::nullopt;
    char text[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &socket_address.sin_addr, text, sizeof text);
}

std::optional<std::string> find_lan_address() {
    return find_local_address("192.168.0.1", 80);
}

}  // namespace

std::optional<std::string> lan_phone_url(int port) {
    const auto address = find_lan_address();
    if (!address) return std::nullopt;
    return fmt::format("http://{}:{}", *address, port);
}

std::optional<std::string> tailscale_phone_url(int port) {
    const auto address = find_local_address("100.100.100.100", 53);
    if (!address || !tailscale.contains(parse_ip_address(*address).value_or(0))) return std::nullopt;
    return fmt::format("http://{}:{}", *address, port);
}

std::optional<std::string> home_network() {
    const auto text = find_lan_address();
    const auto address = text ? parse_ip_address(*text) : std::nullopt;
    if (!address) return std::nullopt;
    for (const Range& range : private_ranges)
        if (range.contains(*address)) return text->substr(0, text->rfind('.'));
    return std::nullopt;
}

bool is_allowed_peer(std::string_view peer) {
    constexpr std::string_view mapped = "::ffff:";
    if (peer == "::1") return true;
    const auto address =
        parse_ip_address(std::string{peer.substr(peer.starts_with(mapped) ? mapped.size() : 0)});
    return address && (loopback.contains(*address) || tailscale.contains(*address));
}

}  // namespace phone
