#include "app/commands/areas.h"
#include "app/services.h"
#include "folders/developer_tools.h"
#include "programs/isolation.h"
#include "tools/approvals.h"

namespace app {

namespace {

Json tool_requests(Services& services, const Arguments& arguments) {
    return tools::waiting_requests(services.profile.folder, arguments.text("id"));
}

Json answer_tool_request(Services& services, const Arguments& arguments) {
    const tools::Answer answer{arguments.boolean("allow"),
                               arguments.optional_boolean("always").value_or(false)};
    tools::answer_request(*services.workspace, services.profile.folder, arguments.text("id"),
                          arguments.text("request"), answer);
    return nullptr;
}

Json work_program_status(Services& services, const Arguments&) {
    return programs::isolation_status(services.profile.folder);
}

Json dev_tools(Services& services, const Arguments& arguments) {
    return folders::use_developer_tool(services.profile, arguments.text("action"), arguments.text("folder"));
}

}  // namespace

std::vector<Command> tool_commands() {
    return {
        {"work_program_status", {}, work_program_status},
        {"dev_tools", {{"action", Kind::text}, {"folder", Kind::text}}, dev_tools},
        {"tool_requests", {{"id", Kind::text}}, tool_requests},
        {"answer_tool_request",
         {{"id", Kind::text},
          {"request", Kind::text},
          {"allow", Kind::boolean},
          {"always", Kind::optional_boolean}},
         answer_tool_request},
    };
}

}  // namespace app
