#include "net/hosts.h"

namespace net {

// Alone in their file, so that a test program's versions take their place when it is linked.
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
