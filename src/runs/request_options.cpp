#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "providers/agent_programs.h"
#include "runs/continuation.h"
#include "runs/preparation_steps.h"
#include "runs/work_settings.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

using Names = std::vector<std::string>;

// Splits the names at commas, since agents write several into one text.
Names split_names(const Names& texts) {
    Names names;
    for (const std::string& text : texts)
        for (const std::string_view part : base::split(text, ','))
            if (const auto name = base::trim(part); !name.empty()) names.emplace_back(name);
    return names;
}

void disable_tools(Json& task) {
    if (!accounts::method_of(base::member(task, store::task::account)).quick) return;
    for (const char* const setting :
         {store::task::access, "accessNote", store::task::personal_setup, store::task::tools_off,
          store::task::browser, store::task::allowed_programs, "isolated", store::task::work_copy,
          "testCommand", store::task::work_folder})
        task.erase(setting);
    task[store::task::mode] = "chat";
    task["quick"] = true;
}

void enable_plugins(Json& task, const Names& texts, bool is_required) {
    const auto* const program =
        providers::find_agent_program(base::text(base::member(task, store::task::account), "method"));
    if (!store::may_leave_its_folder(store::rights_of_run(task)) || !program || !program->choose_plugins)
        return;
    try {
        task["plugins"] = program->choose_plugins(split_names(texts));
    } catch (const Failure&) {
        if (is_required) throw;
        return;
    }
    task[store::task::personal_setup] = true;
    task["pluginsForTask"] = true;
    add_user_instructions(task);
}

}  // namespace

void add_request_options(Preparation& preparation) {
    const Request& request = preparation.request;
    Json& task = preparation.task;
    if (request.without_tools) disable_tools(task);
    if (!request.plugins.empty()) enable_plugins(task, request.plugins, !request.confirmed);
    if (request.needs_browser && base::flag(task, store::task::browser)) task["needsBrowser"] = true;
    if (request.earlier) continue_earlier(task, *request.earlier);
}

}  // namespace runs
