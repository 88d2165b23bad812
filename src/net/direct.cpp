#include "net/hosts.h"

namespace net {

// Alone in its file, so that a test program's version takes its place when it is linked.
std::optional<std::string> redirected(std::string_view) {
    return std::nullopt;
}

}  // namespace net
