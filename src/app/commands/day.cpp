// Commands for the overview of the day and for the user's ideas.
#include "app/commands/areas.h"
#include "app/services.h"
#include "knowledge/feeds/day_view.h"
#include "knowledge/ideas/ideas.h"

namespace app {

namespace {

Json load_day_overview(Services& services, const Arguments& arguments) {
    return feeds::load_day_view(*services.workspace, arguments.optional_text("country").value_or("off"),
                                arguments.optional_text("timezone").value_or(""));
}

Json handle_ideas_action(Services& services, const Arguments& arguments) {
    return ideas::run_action(*services.workspace, arguments.text("action"), arguments.json("payload"));
}

}  // namespace

std::vector<Command> day_commands() {
    return {
        {"dashboard_feeds",
         {{"country", Kind::optional_text}, {"timezone", Kind::optional_text}},
         load_day_overview},
        {"ideas_action", action_and_payload, handle_ideas_action},
    };
}

}  // namespace app
