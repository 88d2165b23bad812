// Commands for the overview of the day and for the user's ideas.
#include "knowledge/feeds/day.h"

#include "app/commands/areas.h"
#include "app/services.h"
#include "knowledge/ideas/ideas.h"

namespace app {

namespace {

Json look_at_day(Services& services, const Arguments& arguments) {
    return feeds::day_at_a_glance(*services.workspace, arguments.optional_text("country").value_or("off"),
                                  arguments.optional_text("timezone").value_or(""));
}

Json act_on_ideas(Services& services, const Arguments& arguments) {
    return ideas::act(*services.workspace, arguments.text("action"), arguments.json("payload"));
}

}  // namespace

std::vector<Command> day_commands() {
    return {
        {"dashboard_feeds",
         {{"country", Kind::optional_text}, {"timezone", Kind::optional_text}},
         look_at_day},
        {"ideas_action", action_and_payload, act_on_ideas},
    };
}

}  // namespace app
