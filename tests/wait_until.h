#pragma once

#include <chrono>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>

// Waits for what no event tells. What never comes ends the test with a sentence, not with a hang.
inline void wait_until(const std::function<bool()>& holds, const char* what) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes{3};
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end) throw std::runtime_error{std::string{"never: "} + what};
        std::this_thread::sleep_for(std::chrono::milliseconds{2});
    }
}
