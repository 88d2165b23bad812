#pragma once

#include <random>

#include "net/server.h"

// Returns a port that a server can use a moment later. One chosen by the system could be taken by any
// connection until then.
inline int free_port() {
    for (std::random_device random;;) {
        const int port = 10'000 + static_cast<int>(random() % 20'000);
        try {
            const net::Server server{{}, {.address = "0.0.0.0", .port = port}};
            return port;
        } catch (const Failure&) {
        }
    }
}
