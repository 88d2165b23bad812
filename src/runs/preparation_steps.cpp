#include "runs/preparation_steps.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "folders/work_folder.h"
#include "memory/imported_history.h"
#include "memory/shared_memory.h"
#include "runs/summary.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

using store::Record;
using store::Table;

std::string_view Preparation::project() const {
    return base::text(base::member(conversation, "organization"), "projectId");
}

void Preparation::add_context(std::string_view text) {
    Json& context = task["projectContext"];
    if (!context.is_string()) context = "";
    context.get_ref<std::string&>().append(text);
}

void add_project_instructions(Preparation& preparation) {
    const Record project = store::load_record(preparation.db, Table::projects, preparation.project());
    preparation.add_context("\nProject instructions: ");
    if (project) preparation.add_context(base::first_characters(base::text(*project, "instructions"), 3000));
}

void add_memory(Preparation& preparation) {
    preparation.add_context(
        memory::shared_memory(preparation.db, preparation.project(), preparation.request.prompt,
                              base::text(base::member(preparation.conversation, "header"), "id")));
}

void add_imported_history(Preparation& preparation) {
    const Request& request = preparation.request;
    if (!request.include_history) return;
    const memory::HistorySection passages =
        memory::imported_history(preparation.db, preparation.project(), request.prompt, request.conversation);
    if (passages.count > 0) preparation.add_context(passages.section);
    preparation.task["historyPassages"] = passages.count;
}

void add_effort(Preparation& preparation) {
    const std::string& chosen = preparation.request.effort;
    if (!chosen.empty() && !store::is_effort(chosen))
        throw Failure{"Effort must be low, medium, high, xhigh or max"};
    const Json effort = chosen.empty() ? base::member(*preparation.agent, "effort") : Json(chosen);
    if (effort.is_string() && effort != "" && store::is_effort(effort)) preparation.task["effort"] = effort;
}

void add_history_scope(Preparation& preparation) {
    const std::string_view access = base::text(*preparation.agent, "historyAccess");
    Json& scope = preparation.task[store::task::history];
    if (access == "all") {
        scope = "*";
    } else if (access != "off") {
        scope = preparation.project();  // empty: the conversations without a project
    }
}

void add_working_folder(Preparation& preparation) {
    if (preparation.request.confirmed) return;
    Json& task = preparation.task;
    const Json setting = folders::folder_setting(preparation.db, preparation.project());
    task["workingFolder"] = setting;
    if (store::may_change_files(store::rights_of_run(task))) {
        task[store::task::work_folder] =
            folders::work_folder(preparation.db, preparation.project(), preparation.profile).string();
        return;
    }
    if (const auto path = base::optional_text(setting, "path")) {
        preparation.add_context(
            fmt::format("\nConfigured working-files folder: {}. This assignment does not enable filesystem "
                        "tools or editing; existing tool permissions still apply.",
                        base::to_single_line(*path)));
    }
    if (store::reads_project(task))
        task[store::task::work_folder] = folders::folder_for_reading(setting, preparation.profile).string();
}

void add_project_sources(Preparation& preparation) {
    const Record folders = store::load_record_strict(preparation.db, Table::settings, "agent-folders");
    if (!folders || !base::member(*folders, "base").is_string()) return;
    preparation.task[store::task::sources] = {{"base", base::member(*folders, "base")},
                                              {"allowed", base::member(*folders, "allowed")}};
}

// Adds the summary of older messages, which are not sent themselves.
void add_earlier_summary(Preparation& preparation) {
    const Request& request = preparation.request;
    if (!request.include_context || request.branch ||
        !base::text_equals(preparation.task, "conversationId", request.conversation))
        return;
    if (const auto summary = load_summary(preparation.db, request.conversation))
        preparation.task["earlierSummary"] = *summary;
}

}  // namespace runs
