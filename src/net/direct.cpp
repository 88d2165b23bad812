#include "net/hosts.h"

namespace net {

// In a file of their own, so that test programs can link other versions instead.
std::optional<std::string> redirected(std::string_view) {
    return std::nullopt;
}

std::optional<std::string> maker() {
    return std::nullopt;
}

std::optional<std::string> relay() {
    return std::nullopt;
}

}  // namespace net
