#include "browser/run_tools.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "browser/programs.h"
#include "browser/tool.h"
#include "browser_texts.h"
#include "providers/agent_process.h"
#include "providers/browser_use.h"
#include "runs/request_text.h"
#include "runs/work_settings.h"
#include "store/task_members.h"

namespace browser {

namespace {

std::atomic<Browsers*> all_browsers = nullptr;

constexpr const char* missing_reason = "browserMissing";  // member of a task: why the run had no browser
constexpr const char* no_chromium = "Install Chromium to give agents a browser";

bool has_browser(const providers::AgentRun& agent) {
    return base::flag(agent.task(), store::task::browser) && may_leave_its_folder(agent.rights);
}

// Whether the run gets no browser because its task doesn't need one. Each tool costs tokens in every step,
// and some programs search the web well without a browser.
bool needs_no_browser(const providers::AgentRun& agent) {
    return agent.program.method.browser == "needed" && !runs::needs_browser(agent.task());
}

// Lets the tool write only to the temporary folder. It can save a page or a screenshot over any file that it
// may write, and looking at a page needs no approval.
void restrict_writing(Json& entry, const Tool& tool) {
    const auto supports = [&](const char* option) { return providers::supports_option(tool.node, option); };
    Json arguments{supports(" --permission") ? "--permission" : "--experimental-permission",
                   "--allow-fs-read=*",
                   "--allow-fs-write=" + (std::filesystem::temp_directory_path() / "*").string()};
    if (supports("--allow-net")) arguments.push_back("--allow-net");
    for (Json& argument : entry["args"])
        arguments.push_back(std::move(argument));
    entry["args"] = std::move(arguments);
}

Json prepare(const providers::AgentRun& agent, Pane& pane) {
    if (!find_browser_executable()) throw Failure{no_chromium};
    const Tool tool = ensure_browser_tool(agent.profile_folder() / "tools", agent.run.stop(),
                                          runs::needs_browser(agent.task()));
    const std::string downloads = runs::downloads_folder(*agent.run.profile().workspace.lock());
    Json entry = browser_tool_entry(tool, pane.port(), {agent.folder, downloads});
    if (agent.rights != store::Rights::everything) restrict_writing(entry, tool);
    return entry;
}

// Records why the run has no browser. Users see it only if the task needs one, not below each answer. The
// agent always knows it and can tell them.
void record_missing_browser(const providers::AgentRun& agent, const std::string& why) {
    agent.run.task()[store::task::browser] = false;
    agent.run.task()[missing_reason] = why;
    const std::string line = "Browser tools unavailable: " + why;
    runs::needs_browser(agent.task()) ? agent.run.add_notice(line) : agent.run.add_log(line);
}

std::string_view reason(std::string_view why) {
    if (why.starts_with("Install Node.js")) return texts::no_node;
    if (why.starts_with("npm ")) return texts::no_npm;
    return why == no_chromium ? texts::no_chromium : texts::no_download;
}

}  // namespace

void set_browsers(Browsers* browsers) {
    all_browsers = browsers;
}

std::optional<providers::ToolServer> offer_browser(const providers::AgentRun& agent) {
    Browsers* const browsers = all_browsers;
    if (!browsers || !has_browser(agent) || needs_no_browser(agent)) return std::nullopt;
    try {
        const auto pane = browsers->pane_of(std::string{base::text(agent.task(), "agentId")});
        const std::shared_ptr<const void> use{Pane::mark_in_use(pane)};
        return providers::ToolServer{
            .name = providers::browser_server,
            .entry = prepare(agent, *pane),
            .tools = {"navigate_page", "list_pages", "select_page", "wait_for", "take_snapshot",
                      "take_screenshot", "list_network_requests", "get_network_request",
                      "list_console_messages", "get_console_message"},
            .disabled_tools = {"new_page", "get_css_styles", "screencast_start", "screencast_stop"},
            .resources = use};
    } catch (const std::exception& failure) {
        if (agent.run.is_stopped()) throw;
        const bool has_message = dynamic_cast<const Failure*>(&failure) != nullptr;
        record_missing_browser(agent, has_message ? failure.what() : "Browser tool setup failed");
        return std::nullopt;
    }
}

std::string missing_browser_note(const providers::AgentRun& agent) {
    if (const auto why = base::optional_text(agent.task(), missing_reason)) {
        return fmt::format(fmt::runtime(texts::cannot_start), fmt::arg("reason", reason(*why)),
                           fmt::arg("detail", *why));
    }
    return has_browser(agent) && needs_no_browser(agent) ? std::string{texts::not_attached} : std::string{};
}

}  // namespace browser
