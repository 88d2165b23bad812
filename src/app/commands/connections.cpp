// Commands for the calendars and GitHub data that Tavrel and its agents may read.
#include "connections/connections.h"

#include "app/commands/areas.h"
#include "app/services.h"
#include "calendar/feed.h"

namespace app {

namespace {

Json calendar_preview(Services& services, const Arguments& arguments) {
    return calendar::fetch_ical_calendar_events(arguments.text("url"), 14, services.schedules.stop_token());
}

template <Json (*act)(store::Workspace&, const connections::GitHub&, const Json&)>
Json with_github(Services& services, const Json& payload) {
    const connections::GitHub github{services.profile.folder, services.schedules.stop_token()};
    return act(*services.workspace, github, payload);
}

Json repositories(Services& services, const Json& payload) {
    const connections::GitHub github{services.profile.folder, services.schedules.stop_token()};
    return connections::list_repositories(github, base::text(payload, "executable"));
}

}  // namespace

std::vector<Command> connection_commands() {
    return {
        {"calendar_preview", {{"url", Kind::text}}, calendar_preview},
        {"connection_action", action_and_payload,
         Actions{"Unsupported connection operation",
                 {
                     {"preview-connect", with_github<connections::build_github_connect_preview>},
                     {"connect", with_github<connections::connect>},
                     {"check", with_github<connections::check>},
                     {"disconnect", connections::disconnect},
                     {"repositories", repositories},
                     {"preview-data", with_github<connections::preview_data>},
                     {"apply-data", connections::apply_data},
                     {"disable-data", connections::disable_data},
                 }}},
    };
}

}  // namespace app
