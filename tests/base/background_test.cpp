#include "base/background.h"

#include <atomic>
#include <gtest/gtest.h>
#include <stdexcept>

#include "../wait_until.h"

namespace {

using namespace std::chrono_literals;

TEST(Background, ContinuesAfterAFailureAndStopsImmediately) {
    std::atomic<int> rounds = 0;
    std::atomic<bool> was_stopped = false;
    {
        base::Background background;
        background.every(1ms, [&](const std::stop_token&) {
            ++rounds;
            throw std::runtime_error{"no network"};
        });
        background.every(24h, [](const std::stop_token&) {});
        background.once([&](const std::stop_token& stop) { was_stopped = !base::wait(24h, stop); });
        wait_until([&] { return rounds > 2; }, "the third round");
    }
    EXPECT_TRUE(was_stopped);
}

TEST(Background, RunsAgainOnDemand) {
    std::atomic<int> rounds = 0;
    std::function<void()> trigger;
    {
        base::Background background;
        trigger = background.on_demand([&](const std::stop_token&) { ++rounds; });
        wait_until([&] { return rounds == 1; }, "the first round");
        trigger();
        wait_until([&] { return rounds == 2; }, "the second round");
    }
    trigger();
    EXPECT_EQ(rounds, 2);
}

}  // namespace
