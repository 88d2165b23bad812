#include "promotion/networks/networks.h"

#include "promotion/networks/email.h"

namespace networks {

namespace {

constexpr publishing::Network table[] = {
    {.platform = "email", .post = send_email, .check = check_email},
};

}  // namespace

std::span<const publishing::Network> all() {
    return table;
}

}  // namespace networks
