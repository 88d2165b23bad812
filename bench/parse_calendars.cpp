// Measures finding the next two weeks in calendars of the maximum size, filled with repeated events:
// parse_calendars
#include <sys/resource.h>

#include "calendar/events.h"
#include "measure.h"

namespace {

std::string calendar_of(const std::string& rule) {
    constexpr std::size_t max_size = 8 << 20;
    std::string text = "BEGIN:VCALENDAR\n";
    const std::string event = "BEGIN:VEVENT\nDTSTART:20070101\nRRULE:" + rule + "\nEND:VEVENT\n";
    while (text.size() + event.size() <= max_size)
        text += event;
    return text;
}

long peak_memory() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

}  // namespace

int main() {
    const calendar::Window window{*calendar::parse_day("20261207"), *calendar::parse_day("20261221")};
    for (const char* const rule :
         {"FREQ=DAILY", "FREQ=DAILY;COUNT=7300", "FREQ=WEEKLY;COUNT=900", "FREQ=MONTHLY;COUNT=239",
          "FREQ=MONTHLY;BYDAY=MO,2TU,-1FR;COUNT=1400", "FREQ=YEARLY;COUNT=99"}) {
        std::string text = calendar_of(rule);
        bench::print(rule, bench::milliseconds([&] { calendar::parse_icalendar(std::move(text), window); }));
    }
    std::printf("%ld MB at most\n", peak_memory());
}
