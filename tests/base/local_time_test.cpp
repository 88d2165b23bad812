#include "base/local_time.h"

#include <cstdlib>

namespace {

using namespace std::chrono;

local_seconds at(year_month_day date, seconds time) {
    return local_days{date} + time;
}

TEST(LocalTime, HandlesSkippedAndRepeatedHours) {
    const auto prague = base::TimeZone::named("Europe/Prague");
    ASSERT_TRUE(prague);
    EXPECT_EQ(prague->local(1767225600), at(2026y / 1 / 1, 1h));
    const std::int64_t october = 1792893600;  // 25 October 2026, 02:00 UTC
    EXPECT_THAT(prague->instants(at(2026y / 3 / 29, 2h + 30min)), testing::IsEmpty());
    EXPECT_THAT(prague->instants(at(2026y / 10 / 25, 2h + 30min)),
                testing::ElementsAre(october - 5400, october - 1800));
    EXPECT_THAT(prague->instants(at(2026y / 10 / 25, 4h)), testing::ElementsAre(october + 3600));
}

TEST(LocalTime, FindsOnlyZonesOfTheDatabase) {
    EXPECT_TRUE(base::TimeZone::named("UTC"));
    for (const char* name : {"", "Prague", "CET+1", "localtime", "right/UTC", "../../etc/localtime"})
        EXPECT_FALSE(base::TimeZone::named(name)) << name;
}

TEST(LocalTime, UsesTheZoneOfTheComputer) {
    const std::string before = std::getenv("TZ") ? std::getenv("TZ") : "";
    ::setenv("TZ", "Asia/Tokyo", 1);
    EXPECT_EQ(base::TimeZone{}.local(0), at(1970y / 1 / 1, 9h));
    ::setenv("TZ", "America/New_York", 1);
    const base::TimeZone new_york;
    EXPECT_EQ(new_york.local(0), at(1969y / 12 / 31, 19h));
    EXPECT_THAT(new_york.instants(at(1969y / 12 / 31, 19h)), testing::ElementsAre(0));
    before.empty() ? ::unsetenv("TZ") : ::setenv("TZ", before.c_str(), 1);
}

}  // namespace
