#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "providers/agent_programs.h"
#include "runs/continuation.h"
#include "runs/preparation_steps.h"
#include "runs/work_settings.h"

namespace runs {

namespace {

using Names = std::vector<std::string>;

// An agent names several in one text.
Names single_names(const Names& texts) {
    Names names;
    for (const std::string& text : texts)
        for (const std::string_view part : base::split(text, ','))
            if (const auto name = base::trim(part); !name.empty()) names.emplace_back(name);
    return names;
}

void answer_without_tools(Json& task) {
    if (!accounts::method_of(base::member(task, "accountSnapshot")).quick) return;
    for (const char* const setting :
         {"access", "accessNote", "personalSetup", "toolsOff", "agentBrowser", "allowedCommands", "isolated",
          "sandbox", "testCommand", "workingFolderCanonical"})
        task.erase(setting);
    task["executionMode"] = "chat";
    task["quick"] = true;
}

void load_plugins(Json& task, const Names& texts) {
    const std::string_view access = base::text(task, "access");
    const auto* const program =
        providers::find_agent_program(base::text(base::member(task, "accountSnapshot"), "method"));
    if ((access != "full" && access != "ask") || !program || !program->choose_plugins) return;
    task["plugins"] = program->choose_plugins(single_names(texts));
    task["personalSetup"] = true;
    task["pluginsForTask"] = true;
    add_user_instructions(task);
}

}  // namespace

void add_choices(Preparation& preparation) {
    const Request& request = preparation.request;
    Json& task = preparation.task;
    if (request.without_tools) answer_without_tools(task);
    if (!request.plugins.empty()) load_plugins(task, request.plugins);
    if (request.needs_browser) task["needsBrowser"] = true;
    if (request.earlier) continue_earlier(task, *request.earlier);
}

}  // namespace runs
