#include "calendar/events.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"

using namespace calendar;
using testing::ElementsAre;

namespace {

Json events_in(const std::string& text, const char* first = "20261207", const char* last = "20261221") {
    return parse_icalendar(text, {*parse_day(first), *parse_day(last)});
}

std::vector<std::string> starts(const Json& events) {
    std::vector<std::string> list;
    for (const Json& event : events)
        list.push_back(std::string{base::text(event, "start")} + " " +
                       std::string{base::text(event, "title")});
    return list;
}

struct UserTimeZone {
    explicit UserTimeZone(const char* zone) { ::setenv("TZ", zone, 1); }
    ~UserTimeZone() { ::unsetenv("TZ"); }
    UserTimeZone(const UserTimeZone&) = delete;
};

std::string event(const std::string& lines) {
    return "BEGIN:VEVENT\n" + lines + "\nEND:VEVENT\n";
}

// Returns the days of December 2026 on which the event takes place.
std::string december(const std::string& start, const std::string& rule) {
    std::string days;
    for (const Json& day : events_in(event("DTSTART:" + start + "\nRRULE:" + rule), "20261201", "20261231"))
        days.append(days.empty() ? "" : " ").append(base::text(day, "start").substr(8, 2));
    return days;
}

// A calendar in the form in which Google publishes it.
constexpr const char* published =
    "BEGIN:VCALENDAR\r\nBEGIN:VTIMEZONE\r\nTZID:Europe/"
    "Prague\r\nBEGIN:STANDARD\r\nDTSTART:19701025T030000\r\n"
    "RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU\r\nEND:STANDARD\r\nEND:VTIMEZONE\r\n"
    "BEGIN:VEVENT\r\nDTSTART:20261208T083000Z\r\nDTEND:20261208T093000Z\r\nUID:once@google.com\r\n"
    "LOCATION:Dlouh\xc3\r\n \xa1 5\\, Praha\r\nSUMMARY:Meeting in\r\n  Prague\r\nEND:VEVENT\r\n"
    "BEGIN:VEVENT\r\nDTSTART;TZID=Europe/Prague:20260907T090000\r\nDTEND;TZID=Europe/"
    "Prague:20260907T091500\r\n"
    "RRULE:FREQ=WEEKLY;WKST=MO;BYDAY=FR,MO,TH,TU,WE\r\nEXDATE;TZID=Europe/Prague:20261209T090000\r\n"
    "UID:standup@google.com\r\nSUMMARY:Stand-up\\, "
    "short\r\nBEGIN:VALARM\r\nSUMMARY:Reminder\r\nEND:VALARM\r\n"
    "END:VEVENT\r\n"
    "BEGIN:VEVENT\r\nDTSTART;TZID=Europe/Prague:20261210T110000\r\nUID:standup@google.com\r\n"
    "RECURRENCE-ID;TZID=Europe/Prague:20261210T090000\r\nSUMMARY:Stand-up\\, moved\r\nEND:VEVENT\r\n"
    "BEGIN:VEVENT\r\nDTSTART;TZID=Europe/"
    "Prague:20261211T090000\r\nUID:standup@google.com\r\nSTATUS:CANCELLED\r\n"
    "RECURRENCE-ID;TZID=Europe/Prague:20261211T090000\r\nSUMMARY:Stand-up\r\nEND:VEVENT\r\n"
    "BEGIN:VEVENT\r\nDTSTART;VALUE=DATE:20261208\r\nDTEND;VALUE=DATE:20261209\r\nSUMMARY:Holiday\r\nEND:"
    "VEVENT\r\n"
    "END:VCALENDAR\r\n";

TEST(Events, AreParsedFromAPublishedCalendar) {
    const UserTimeZone user_time_zone{"UTC"};
    const Json events = events_in(published, "20261207", "20261214");
    EXPECT_THAT(starts(events), ElementsAre("2026-12-07 09:00 (Europe/Prague) Stand-up, short",
                                            "2026-12-08 Holiday", "2026-12-08 08:30 UTC Meeting in Prague",
                                            "2026-12-08 09:00 (Europe/Prague) Stand-up, short",
                                            "2026-12-10 11:00 (Europe/Prague) Stand-up, moved",
                                            "2026-12-14 09:00 (Europe/Prague) Stand-up, short"));
    EXPECT_EQ(events[2], (Json{{"title", "Meeting in Prague"},
                               {"start", "2026-12-08 08:30 UTC"},
                               {"timeZone", "UTC"},
                               {"end", "2026-12-08 09:30 UTC"},
                               {"place", "Dlouhá 5, Praha"},
                               {"repeats", nullptr},
                               {"ownTime", "2026-12-08 08:30 – 09:30"}}));
    EXPECT_EQ(events[0]["end"], "2026-12-07 09:15");
    EXPECT_EQ(events[0]["repeats"], "FREQ=WEEKLY;WKST=MO;BYDAY=FR,MO,TH,TU,WE");
    EXPECT_EQ(events[1]["end"], "2026-12-09");
}

TEST(Events, MayHaveColonsInParameters) {
    const std::string text = event(
        "DTSTART;TZID=\"tzone://Microsoft/Utc\":20261208T083000\nSUMMARY;ALTREP=\"cid:1\":Review: roses");
    EXPECT_THAT(starts(events_in(text)),
                ElementsAre("2026-12-08 08:30 (tzone://Microsoft/Utc) Review: roses"));
}

TEST(Events, FollowTheirRecurrenceRules) {
    const struct {
        const char* start;
        const char* rule;
        const char* days;
    } cases[] = {
        {"20261130", "FREQ=DAILY;INTERVAL=10", "10 20 30"},
        {"20261126", "FREQ=DAILY;COUNT=7", "01 02"},
        {"20261130", "FREQ=DAILY;UNTIL=20261202T235959Z", "01 02"},
        {"20261230", "FREQ=DAILY", "30 31"},
        {"20261202", "FREQ=WEEKLY", "02 09 16 23 30"},
        // Weeks begin on Monday, and days before the start date don't count.
        {"20261125T100000", "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,WE;COUNT=4", "07 09 21"},
        {"20261101", "FREQ=WEEKLY;BYDAY=2TU,X,SU;COUNT=12", "01 06 08"},
        {"20250131", "FREQ=MONTHLY", "31"},
        {"20250107", "FREQ=MONTHLY;BYDAY=2TU,-1FR", "08 25"},
        {"20250107", "FREQ=MONTHLY;BYDAY=MO;COUNT=102", "07 14 21"},
        {"20250107", "FREQ=MONTHLY;BYMONTHDAY=-1,+9,-,0,99999999999999999999", "09 31"},
        {"20250107", "FREQ=MONTHLY;BYMONTHDAY=0", ""},
        {"20250131", "FREQ=MONTHLY;COUNT=14", "31"},
        {"20250131", "FREQ=MONTHLY;COUNT=13", ""},
        {"20240229", "FREQ=YEARLY", ""},
        {"20101224", "FREQ=YEARLY;COUNT=17", "24"},
        {"20101224", "FREQ=YEARLY;COUNT=16", ""},
        {"20101224", "FREQ=YEARLY;INTERVAL=9223372036854775807", ""},
        {"20261201", "FREQ=DAILY;COUNT=-3;INTERVAL=9", "01 10 19 28"},
        {"20261201", "FREQ=DAILY;COUNT=0", ""},
        {"20261201", "FREQ=HOURLY", ""},
        {"20261201", "freq=daily", ""},
        {"20261201", "FREQ=MONTHLY;BYDAY=TU;BYSETPOS=2", "08"},
    };
    for (const auto& [start, rule, days] : cases)
        EXPECT_EQ(december(start, rule), days) << start << " " << rule;
    EXPECT_EQ(starts(events_in(event("DTSTART:20240229\nRRULE:FREQ=YEARLY"), "20280201", "20280331")),
              std::vector<std::string>{"2028-02-29 "});
}

// Returns when the events between these two days begin.
std::vector<std::string> starts_between(const std::string& text, const char* first, const char* last) {
    return starts(parse_icalendar(text, {*parse_day(first), *parse_day(last)}));
}

TEST(Days, IncludeRecurringEvents) {
    const struct {
        const char* start;
        const char* rule;
        const char* first;
        const char* last;
        std::vector<std::string> days;
    } cases[] = {
        {"20200510", "FREQ=YEARLY;BYMONTH=5;BYDAY=2SU", "20270501", "20270531", {"2027-05-09"}},
        {"20261201",
         "FREQ=DAILY;BYDAY=MO,TU,WE,TH,FR",
         "20261211",
         "20261215",
         {"2026-12-11", "2026-12-14", "2026-12-15"}},
        {"20260213", "FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13", "20261101", "20261231", {"2026-11-13"}},
        {"20260401", "FREQ=WEEKLY;BYMONTH=4", "20270325", "20270410", {"2027-04-07"}},
        {"20261201",
         "FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=SU",
         "20261201",
         "20261220",
         {"2026-12-01", "2026-12-13", "2026-12-15"}},
        {"20260130", "FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1", "20270101", "20270201", {"2027-01-29"}},
        {"19501208", "FREQ=YEARLY", "20261201", "20261231", {"2026-12-08"}},
        {"19501208", "FREQ=YEARLY;BYMONTH=12;BYMONTHDAY=8", "20261201", "20261231", {"2026-12-08"}},
        {"20261201", "FREQ=YEARLY;BYWEEKNO=50", "20261201", "20261231", {}},
        {"20261201", "FREQ=MONTHLY;BYMONTH=2;BYMONTHDAY=31;COUNT=3", "20261201", "20261231", {}},
    };
    for (const auto& [start, rule, first, last, days] : cases) {
        std::vector<std::string> found =
            starts_between(event(std::string{"DTSTART:"} + start + "\nRRULE:" + rule), first, last);
        for (std::string& day : found)
            day.pop_back();
        EXPECT_EQ(found, days) << rule;
    }
}

TEST(Days, IncludeTheEventsOfEachService) {
    const UserTimeZone user_time_zone{"Europe/Prague"};
    const auto read = [](const char* name) {
        return starts_between(base::read_file(std::string{TEST_FILES} + "/" + name, 1 << 20), "20261207",
                              "20261211");
    };
    EXPECT_THAT(read("google.ics"), ElementsAre("2026-12-04 Holiday that began last week",
                                                "2026-12-07 09:00 (Europe/Prague) Stand-up, short",
                                                "2026-12-08 08:30 UTC Meeting at half past nine in Prague",
                                                "2026-12-08 09:00 (Europe/Prague) Stand-up, short",
                                                "2026-12-10 11:00 (Europe/Prague) Stand-up, moved",
                                                "2026-12-11 09:00 (Europe/Prague) Stand-up, short"));
    EXPECT_THAT(read("outlook.ics"), ElementsAre("2026-12-08 10:45 (Central Europe Standard Time) Porada"));
    EXPECT_THAT(read("icloud.ics"),
                ElementsAre("2026-12-08 Birthday since 1980", "2026-12-08 18:00 (Europe/Prague) Jóga"));
    EXPECT_THAT(read("nextcloud.ics"), ElementsAre("2026-12-08 17:00 (Europe/Prague) Second Tuesday"));
}

TEST(Days, AreThoseOfTheUsersTimeZone) {
    const std::string text =
        event("DTSTART;TZID=America/Los_Angeles:20261207T190000\nSUMMARY:Dinner") +
        event("DTSTART:20261208T030000Z\nDTEND:20261208T040000Z\nSUMMARY:The same") +
        event("DTSTART:20261207\nDTEND:20261208\nSUMMARY:Holiday") +
        event("DTSTART:20261206T200000\nDTEND:20261207T010000\nSUMMARY:Party") +
        event("DTSTART:20260901T220000\nDTEND:20260903T120000\nRRULE:FREQ=WEEKLY;BYDAY=SA\nSUMMARY:Shift");
    const auto monday = [&] { return starts_between(text, "20261207", "20261207"); };
    {
        const UserTimeZone user_time_zone{"America/Los_Angeles"};
        EXPECT_THAT(
            monday(),
            ElementsAre("2026-12-05 22:00 Shift", "2026-12-06 20:00 Party", "2026-12-07 Holiday",
                        "2026-12-07 19:00 (America/Los_Angeles) Dinner", "2026-12-08 03:00 UTC The same"));
    }
    const UserTimeZone user_time_zone{"Europe/Prague"};  // where it is already Tuesday at that time
    EXPECT_THAT(monday(),
                ElementsAre("2026-12-05 22:00 Shift", "2026-12-06 20:00 Party", "2026-12-07 Holiday"));
    EXPECT_EQ(parse_icalendar(text, {*parse_day("20261207"), *parse_day("20261207")})[0]["end"],
              "2026-12-07 12:00");
}

TEST(Days, HaveTimesInTheUsersTimeZone) {
    const UserTimeZone user_time_zone{"Europe/Prague"};
    const std::tuple<const char*, const char*, Json> cases[] = {
        {"DTSTART:20261208T120000Z", "ownTime", "2026-12-08 13:00"},
        {"DTSTART:20261208T120000Z\nDTEND:20261208T130000Z", "ownTime", "2026-12-08 13:00 – 14:00"},
        {"DTSTART;TZID=America/New_York:20261208T170000\nDURATION:PT2H", "ownTime",
         "2026-12-08 23:00 – 2026-12-09 01:00"},
        {"DTSTART;VALUE=DATE:20261208\nDTEND;VALUE=DATE:20261211", "lastDay", "2026-12-10"},
        {"DTSTART;VALUE=DATE:20261208", "lastDay", nullptr},
    };
    for (const auto& [lines, member, expected_value] : cases) {
        const Json events = parse_icalendar(event(lines), {*parse_day("20261208"), *parse_day("20261208")});
        ASSERT_EQ(events.size(), 1u) << lines;
        EXPECT_EQ(base::member(events[0], member), expected_value) << lines;
    }
}

// Google ends a series at midnight, Exchange with its last event. Both write that time in UTC.
TEST(Days, EndASeriesInItsOwnTimeZone) {
    const struct {
        const char* zone;
        const char* time;
        const char* rule;
        std::vector<std::string> days;
    } cases[] = {
        {"America/New_York", "T190000", "UNTIL=20261209T045959Z", {"07", "08"}},
        {"Pacific Standard Time", "T190000", "UNTIL=20261209T030000Z;INTERVAL=1", {"07", "08"}},
        {"/mozilla.org/20071231_1/Asia/Tokyo", "T080000", "UNTIL=20261207T230000Z", {"07", "08"}},
        {"Asia/Tokyo", "T080000", "COUNT=4\nEXDATE:20261207T230000Z,20261209T230000Z", {"07", "09"}},
        {"Unknown", "T190000", "UNTIL=20261209T045959Z", {"07", "08", "09"}},
    };
    for (const auto& [zone, time, rule, days] : cases) {
        const UserTimeZone user_time_zone{"UTC"};
        const std::string begin = std::string{"DTSTART;TZID="} + zone + ":20261207" + time;
        std::vector<std::string> found;
        for (const std::string& start :
             starts_between(event(begin + "\nRRULE:FREQ=DAILY;" + rule), "20261201", "20261231"))
            found.push_back(start.substr(8, 2));
        EXPECT_EQ(found, days) << zone << rule;
    }
    const std::string moved =
        event("UID:s\nDTSTART;TZID=Asia/Tokyo:20261207T080000\nRRULE:FREQ=DAILY;COUNT=2") +
        event("UID:s\nRECURRENCE-ID:20261207T230000Z\nDTSTART;TZID=Asia/Tokyo:20261211T080000");
    EXPECT_THAT(starts_between(moved, "20261201", "20261231"),
                ElementsAre("2026-12-07 08:00 (Asia/Tokyo) ", "2026-12-11 08:00 (Asia/Tokyo) "));
}

TEST(Days, IncludeEventsWithADuration) {
    const UserTimeZone user_time_zone{"Europe/Prague"};  // the clocks go back on 25 October 2026
    const struct {
        const char* lines;
        const char* last;  // last day of the event
        const char* end;
    } cases[] = {
        {"DTSTART;VALUE=DATE:20261024\nDURATION:P3D", "20261026", "2026-10-27"},
        {"DTSTART;VALUE=DATE:20261024\nDURATION:P1W", "20261030", "2026-10-31"},
        {"DTSTART;TZID=Europe/Prague:20261024T120000\nDURATION:P1D", "20261025", "2026-10-25 12:00"},
        {"DTSTART;TZID=Europe/Prague:20261024T120000\nDURATION:PT24H", "20261025", "2026-10-25 11:00"},
        {"DTSTART:20261024T120000\nDURATION:+P1DT13H0M20S", "20261026", "2026-10-26 01:00"},
        {"DTSTART:20261024T210000Z\nDURATION:PT90M", "20261025", "2026-10-24 22:30 UTC"},
        {"DTSTART:20261024T120000\nDTEND:20261025T130000\nDURATION:P9D", "20261025", "2026-10-25 13:00"},
        {"DTSTART:20261024T120000\nBEGIN:VALARM\nDURATION:P2D\nEND:VALARM", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:-P2D", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:P", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:P2DT", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:P2H", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:PT1M1H", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:P99999999999999999999D", "20261024", nullptr},
        {"DTSTART:20261024T120000\nDURATION:P9999999W", "20261024", nullptr},
    };
    for (const auto& [lines, last, end] : cases) {
        const Day day = *parse_day(last);
        const Json events = parse_icalendar(event(lines), {day, day});
        ASSERT_EQ(events.size(), 1u) << lines;
        EXPECT_EQ(events[0]["end"], end ? Json(end) : Json()) << lines;
        const Day next = day + std::chrono::days{1};
        EXPECT_EQ(parse_icalendar(event(lines), {next, next}).size(), 0u) << lines;
    }
    const std::string shifts =
        event("UID:s\nDTSTART:20261002T220000\nDURATION:P1DT14H\nRRULE:FREQ=WEEKLY\nSUMMARY:Shift") +
        event("UID:s\nRECURRENCE-ID:20261016T220000\nDTSTART:20261017T220000\nDURATION:P2D\nSUMMARY:Long");
    EXPECT_THAT(starts_between(shifts, "20261011", "20261011"), ElementsAre("2026-10-09 22:00 Shift"));
    EXPECT_THAT(starts_between(shifts, "20261018", "20261019"), ElementsAre("2026-10-17 22:00 Long"));
}

TEST(Events, AreOmittedIfInvalidOrOutsideTheWindow) {
    const std::string text =
        event("DTSTART:2026-12-08") + event("DTSTART:20261308") + event("DTSTART:20261208T0930") +
        event("DTSTART:20261208T250000") + event("SUMMARY:Never") +
        event("DTSTART:20261208\nSTATUS:CANCELLED") + event("DTSTART:20261206") + event("DTSTART:20261222") +
        event("DTSTART:20261207\nSUMMARY:First") + event("DTSTART:20261221\nSUMMARY:Last") +
        "END:VEVENT\nBEGIN:VEVENT\nDTSTART:20261208\n";
    EXPECT_THAT(starts(events_in(text)), ElementsAre("2026-12-07 First", "2026-12-21 Last"));
}

TEST(Events, AreLimitedToTheFirstEighty) {
    std::string text;
    for (int minute = 59; minute >= 0; --minute) {
        const std::string time = "T10" + std::string(minute < 10 ? "0" : "") + std::to_string(minute) + "00";
        text += event("DTSTART:20261101" + time + "\nRRULE:FREQ=DAILY\nSUMMARY:" + std::to_string(minute));
    }
    text += event("DTSTART:20261208T101900\nSUMMARY:later in the file");
    const Json events = events_in(text);
    ASSERT_EQ(events.size(), 80u);
    EXPECT_EQ(starts(events).front(), "2026-12-07 10:00 0");
    EXPECT_EQ(starts(events).back(), "2026-12-08 10:19 19");
}

}  // namespace
