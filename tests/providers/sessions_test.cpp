#include "providers/sessions.h"

#include <gtest/gtest.h>

using namespace providers;

TEST(SessionRows, AreResumableOnlyIfRecentAndSmall) {
    constexpr std::int64_t now = 10'000;
    const struct {
        Json row;
        bool expected;
    } cases[] = {
        {nullptr, false},
        {{{"turns", 1}}, false},
        {{{"at", now - 1799}}, true},
        {{{"at", now - 1800}}, false},
        {{{"at", now + 50}, {"turns", 199}, {"contextTokens", 119'999}}, true},
        {{{"at", now}, {"turns", 200}}, false},
        {{{"at", now}, {"contextTokens", 120'000}}, false},
    };
    for (const auto& [row, expected] : cases)
        EXPECT_EQ(is_resumable(row, now), expected) << row;
}
