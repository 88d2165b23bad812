#include "runs/adjustments.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"
#include "providers/claude/plugins.h"
#include "providers/codex/setup.h"
#include "runs/work_settings.h"
#include "store/organization.h"
#include "store/records.h"

namespace runs {

namespace {

using Names = std::vector<std::string>;

std::string_view method_of(const Json& task) {
    return base::text(base::member(task, "accountSnapshot"), "method");
}

// An agent names several in one text.
Names single_names(const Names& texts) {
    Names names;
    for (const std::string& text : texts)
        for (const std::string_view part : base::split(text, ','))
            if (const auto name = base::trim(part); !name.empty()) names.emplace_back(name);
    return names;
}

Json codex_plugins(const Names& names) {
    const auto chosen =
        providers::choose_from(providers::read_codex_setup(platform::home_folder() / ".codex"), names);
    if (!chosen) return nullptr;
    Json plugins = chosen->plugins;
    for (const auto& server : chosen->servers)
        plugins.push_back(server.first);
    return plugins;
}

Json claude_plugins(const Names& names) {
    Json plugins = Json::array();
    for (const std::string& plugin : providers::read_claude_plugins().names) {
        if (std::ranges::count(names, plugin) > 0 ||
            std::ranges::count(names, plugin.substr(0, plugin.find('@'))) > 0)
            plugins.push_back(plugin);
    }
    if (plugins.empty()) throw Failure{"That plugin is not installed and enabled in Claude Code"};
    return plugins;
}

}  // namespace

void set_effort(Json& task, std::string_view effort) {
    if (!store::is_effort(Json(effort))) throw Failure{"Effort must be low, medium, high, xhigh or max"};
    task["effort"] = effort;
}

void answer_without_tools(Json& task) {
    const std::string_view method = method_of(task);
    if ((method != "codex" && method != "gemini-cli" && method != "claude-code") ||
        !base::is_text(task, "status", "waiting-approval"))
        return;
    for (const char* const setting :
         {"access", "accessNote", "personalSetup", "toolsOff", "agentBrowser", "allowedCommands", "isolated",
          "sandbox", "testCommand", "workingFolderCanonical"})
        task.erase(setting);
    task["executionMode"] = "chat";
    task["quick"] = true;
}

void choose_plugins(store::Connection& db, Json& task, const Names& names) {
    const std::string_view access = base::text(task, "access");
    const std::string_view method = method_of(task);
    const std::string_view status = base::text(task, "status");
    if ((access != "full" && access != "ask") || (method != "codex" && method != "claude-code") ||
        (status != "waiting-approval" && status != "preparing-attachments"))
        return;
    Json changed = task;
    const Names asked = single_names(names);
    changed["plugins"] = method == "codex" ? codex_plugins(asked) : claude_plugins(asked);
    changed["personalSetup"] = true;
    changed["pluginsForTask"] = true;
    add_user_instructions(changed);
    renew_messages(db, changed);
    save_waiting(db, changed);
    task = std::move(changed);
}

void save_waiting(store::Connection& db, const Json& task) {
    store::Savepoint savepoint{db, "waiting_task"};
    store::save_record(db, store::Table::tasks, task);
    const store::Record approval = store::load_record(db, store::Table::approvals, base::text(task, "id"));
    const std::string action = approval_text(task);
    if (approval && !base::is_text(*approval, "action", action)) {
        Json changed = *approval;
        changed["action"] = action;
        store::save_record(db, store::Table::approvals, changed);
    }
    savepoint.release();
}

}  // namespace runs
