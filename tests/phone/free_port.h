#pragma once

#include <random>

#include "net/server.h"

// A port that can be taken in a moment. The system's own choice won't do: any connection may have it by then.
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
