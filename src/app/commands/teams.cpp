// Commands for teams: agents that work together on one objective.
#include "agents/teams/start.h"
#include "app/commands/areas.h"
#include "app/services.h"

namespace app {

namespace {

Json preview_team(Services& services, const Json& payload) {
    return teams::preview(services.profile, payload);
}

Json start_team(Services& services, const Json& payload) {
    return teams::start(services.profile, services.queue, payload);
}

Json cancel_team(Services& services, const Json& payload) {
    return teams::cancel(services.profile, services.queue, payload);
}

}  // namespace

std::vector<Command> team_commands() {
    return {
        {"team_action", action_and_payload,
         Actions{"Unsupported team action",
                 {{"preview", preview_team}, {"start", start_team}, {"cancel", cancel_team}}}},
    };
}

}  // namespace app
