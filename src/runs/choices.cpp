#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"
#include "providers/claude/plugins.h"
#include "providers/codex/setup.h"
#include "runs/continuation.h"
#include "runs/preparation_steps.h"
#include "runs/work_settings.h"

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

void answer_without_tools(Json& task) {
    const std::string_view method = method_of(task);
    if (method != "codex" && method != "gemini-cli" && method != "claude-code") return;
    for (const char* const setting :
         {"access", "accessNote", "personalSetup", "toolsOff", "agentBrowser", "allowedCommands", "isolated",
          "sandbox", "testCommand", "workingFolderCanonical"})
        task.erase(setting);
    task["executionMode"] = "chat";
    task["quick"] = true;
}

void load_plugins(Json& task, const Names& texts) {
    const std::string_view access = base::text(task, "access");
    const std::string_view method = method_of(task);
    if ((access != "full" && access != "ask") || (method != "codex" && method != "claude-code")) return;
    const Names names = single_names(texts);
    task["plugins"] = method == "codex" ? codex_plugins(names) : claude_plugins(names);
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
