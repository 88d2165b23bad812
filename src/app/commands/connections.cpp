// What of the person's calendars and services reaches Tavrel and the agents.
#include "app/commands/areas.h"
#include "app/services.h"
#include "mail/calendar/feed.h"

namespace app {

namespace {

Json calendar_preview(Services& services, const Arguments& arguments) {
    return calendar::fetch_ical_calendar_events(arguments.text("url"), 14, services.schedules.stop());
}

}  // namespace

std::vector<Command> connection_commands() {
    return {
        {"calendar_preview", {{"url", Kind::text}}, calendar_preview},
    };
}

}  // namespace app
