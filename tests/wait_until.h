#pragma once

#include <chrono>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>

// Waits for a condition that no event reports. Throws after three minutes, so that the test fails with a
// message instead of hanging.
inline void wait_until(const std::function<bool()>& condition, const char* what) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes{3};
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) throw std::runtime_error{std::string{"never: "} + what};
        std::this_thread::sleep_for(std::chrono::milliseconds{2});
    }
}
