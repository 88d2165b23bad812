#include "accounts/reports.h"

#include <gtest/gtest.h>

#include "accounts/observation.h"

namespace {

TEST(UsageLine, ContainsTheLimitAndItsResetTime) {
    constexpr std::int64_t noon = 1'798'718'400;  // 31 December 2026, 12:00 UTC
    constexpr std::int64_t hour = 3600;
    constexpr std::int64_t day = 24 * hour;
    constexpr std::int64_t unknown = -1;
    struct Case {
        const char* line;
        std::int64_t minutes;
        double percent;  // -1: no window
        std::int64_t reset;
    };
    const Case cases[] = {
        {"45% used · resets Dec 31, 4:30pm (UTC)", 300, 45, noon + 4 * hour + hour / 2},
        {"99% used · resets Jan 1, 2027, 12:10am (UTC)", 10080, 99, noon + 12 * hour + 600},
        {"12% used · resets Jan 3, 2027, 8pm (Europe/Prague)", 10080, 12, noon + 3 * day + 7 * hour},
        {"12.5% used, resets Jan 5, 9:30am (America/New_York)", 10080, 12.5,
         noon + 5 * day + 2 * hour + hour / 2},
        {"45% used, resets 3pm (Europe/Prague)", 300, 45, noon + 2 * hour},
        {"45% used, resets 11am (UTC)", 300, 45, unknown},  // 23 hours ahead, but the window lasts 5 hours
        {"0% used", 300, 0, unknown},
        {"5% used · Resets 3pm (UTC)", 300, 5, unknown},
        {"5% used · resets 3pm (Prague)", 300, 5, unknown},
        {"5% used · resets 13pm (UTC)", 300, 5, unknown},
        {"5% used · resets Feb 30, 3pm (UTC)", 10080, 5, unknown},
        {"100.5% used", 300, -1, unknown},
        {"a lot", 300, -1, unknown},
    };
    for (const Case& one : cases) {
        const std::string text = std::string{"Limits\r\nSession: "} + one.line + "\r\nSession: 1% used";
        const Json window = accounts::parse_usage_limit_line(text, noon, "Session:", one.minutes);
        const Json expected = one.percent < 0
                                  ? Json{}
                                  : Json{{"usedPercent", one.percent},
                                         {"resetsAt", one.reset == unknown ? Json{} : Json(one.reset)},
                                         {"windowDurationMins", one.minutes}};
        EXPECT_EQ(window, expected) << one.line;
    }
    EXPECT_TRUE(accounts::parse_usage_limit_line("  Session: 5% used", noon, "Session:", 300).is_null());
}

TEST(LimitOfARun, KeepsBothWindows) {
    const Json event = Json::parse(R"({"status":"allowed_warning","resetsAt":1798748467,"utilization":0.93,
        "unifiedWindows":{"five_hour":{"utilization":0.93,"resetsAt":1798748467},
                          "seven_day":{"utilization":0.2,"resetsAt":1799146967}}})");
    const Json record = accounts::limit_record({{"id", "a"}}, event);
    EXPECT_EQ(record["utilization"], 0.93);
    EXPECT_EQ(record["limits"][0]["primary"]["usedPercent"], 93);
    EXPECT_EQ(record["limits"][0]["secondary"]["resetsAt"], 1799146967);
    EXPECT_TRUE(accounts::limit_record({{"id", "a"}}, {{"utilization", 0.93}})["limits"].is_null());
}

}  // namespace
