#include "app/commands/areas.h"
#include "app/services.h"
#include "tools/approvals.h"

namespace app {

namespace {

Json tool_requests(Services& services, const Arguments& arguments) {
    return tools::waiting_requests(services.profile.folder, arguments.text("id"));
}

Json answer_tool_request(Services& services, const Arguments& arguments) {
    const tools::Answer answer{arguments.yes_no("allow"),
                               arguments.optional_yes_no("always").value_or(false)};
    tools::answer_request(*services.workspace, services.profile.folder, arguments.text("id"),
                          arguments.text("request"), answer);
    return nullptr;
}

}  // namespace

std::vector<Command> tool_commands() {
    return {
        {"tool_requests", {{"id", Kind::text}}, tool_requests},
        {"answer_tool_request",
         {{"id", Kind::text},
          {"request", Kind::text},
          {"allow", Kind::yes_no},
          {"always", Kind::optional_yes_no}},
         answer_tool_request},
    };
}

}  // namespace app
