#include "providers/sessions.h"

#include <gtest/gtest.h>

using namespace providers;

TEST(SessionRows, SayWhetherTheNextTurnGoesOn) {
    constexpr std::int64_t now = 10'000;
    const struct {
        Json row;
        bool goes_on;
    } cases[] = {
        {nullptr, false},
        {{{"turns", 1}}, false},
        {{{"at", now - 1799}}, true},
        {{{"at", now - 1800}}, false},
        {{{"at", now + 50}, {"turns", 199}, {"contextTokens", 119'999}}, true},
        {{{"at", now}, {"turns", 200}}, false},
        {{{"at", now}, {"contextTokens", 120'000}}, false},
    };
    for (const auto& [row, goes_on] : cases)
        EXPECT_EQ(is_continuing(row, now), goes_on) << row;
}
