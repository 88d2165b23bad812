// What the person does with a run.
#include "app/commands/areas.h"
#include "app/services.h"
#include "runs/folder_commands.h"

namespace app {

namespace {

Json merge_run(Services& services, const Arguments& arguments) {
    return runs::merge_run(services.profile, arguments.text("id"), arguments.yes_no("apply"));
}

Json revert_run(Services& services, const Arguments& arguments) {
    return runs::revert_run(services.profile, arguments.text("id"),
                            arguments.optional_yes_no("undo").value_or(false));
}

}  // namespace

std::vector<Command> run_commands() {
    return {
        {"merge_run", {{"id", Kind::text}, {"apply", Kind::yes_no}}, merge_run},
        {"revert_run", {{"id", Kind::text}, {"undo", Kind::optional_yes_no}}, revert_run},
    };
}

}  // namespace app
