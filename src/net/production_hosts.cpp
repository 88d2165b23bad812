#include "net/hosts.h"

namespace net {

// In a file of their own, so that test programs can link other versions instead.
std::optional<std::string> test_redirect(std::string_view) {
    return std::nullopt;
}

std::optional<std::string> vendor_url() {
    return std::nullopt;
}

std::optional<std::string> relay_url() {
    return std::nullopt;
}

}  // namespace net
