#include "standins/redirects.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <sstream>

#include "net/hosts.h"

namespace standins {

namespace {

std::mutex mutex;

std::map<std::string, std::string>& table() {
    static std::map<std::string, std::string> redirects = [] {
        std::map<std::string, std::string> initial;
        const char* const text = std::getenv("TAVREL_TEST_REDIRECTS");
        std::istringstream pairs{text ? text : ""};
        for (std::string pair; pairs >> pair;)
            initial[pair.substr(0, pair.find('='))] = pair.substr(pair.find('=') + 1);
        return initial;
    }();
    return redirects;
}

}  // namespace

void redirect(const std::string& origin, const std::string& address) {
    const std::lock_guard lock{mutex};
    table()[origin] = address;
}

std::string redirects() {
    const std::lock_guard lock{mutex};
    std::string text;
    for (const auto& [origin, address] : table())
        text += (text.empty() ? "" : " ") + origin + "=" + address;
    return text;
}

}  // namespace standins

namespace net {

std::optional<std::string> test_redirect(std::string_view origin) {
    const std::lock_guard lock{standins::mutex};
    const auto& table = standins::table();
    if (const auto found = table.find(std::string{origin}); found != table.end()) return found->second;
    for (const char* local : {"http://127.0.0.1", "http://localhost", "http://[::1]", "https://127.0.0.1"})
        if (origin.starts_with(local)) return std::nullopt;
    return "http://127.0.0.1:9";  // nobody listens there
}

std::optional<std::string> relay_url() {
    const std::lock_guard lock{standins::mutex};
    const auto found = standins::table().find("relay");
    return found == standins::table().end() ? std::nullopt : std::optional{found->second};
}

std::optional<std::string> vendor_url() {
    const std::lock_guard lock{standins::mutex};
    constexpr const char* origin = "https://maker.example";
    return standins::table().contains(origin) ? std::optional<std::string>{origin} : std::nullopt;
}

}  // namespace net
