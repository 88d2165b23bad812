#include "runs/work_settings.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/folders.h"
#include "programs/program_names.h"
#include "providers/agent_programs.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

bool used_browser_recently(store::Connection& db, std::string_view conversation) {
    const store::Record used =
        store::load_record(db, store::Table::settings, fmt::format("browser-used:{}", conversation));
    if (!used || !base::member(*used, "at").is_number_integer()) return false;
    return base::now_seconds() - base::integer(*used, "at") < 7200;
}

// Whether the agent gets a browser. In a team, only members whose part needs one do.
bool gets_browser(const Preparation& preparation) {
    const std::string_view browser = preparation.method().browser;
    if (browser.empty() || std::ranges::count(preparation.task[store::task::tools_off], Json("browser")) > 0)
        return false;
    return !preparation.request.confirmed || preparation.request.needs_browser || browser == "needed";
}

void add_tools(Preparation& preparation) {
    Json& task = preparation.task;
    task[store::task::tools_off] = switched_off_tools(*preparation.agent);
    const bool has_browser = gets_browser(preparation);
    task[store::task::browser] = has_browser;
    task["downloadsDir"] = downloads_folder(preparation.db);
    if (preparation.method().browser == "needed" && has_browser &&
        used_browser_recently(preparation.db, base::text(task, "conversationId")))
        task["needsBrowser"] = true;
}

// Returns the tools that need no approval. Only plain names are permitted, since they become arguments of the
// agent program.
Json always_allowed_tools(const Json& agent) {
    constexpr const char* characters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_";
    Json names = Json::array();
    for (const std::string& name : base::texts(agent, "alwaysAllow")) {
        const bool is_plain = name.find_first_not_of(characters) == std::string::npos;
        if (is_plain && !name.empty() && name.size() <= 120 && names.size() < 64) names.push_back(name);
    }
    return names;
}

}  // namespace

Json switched_off_tools(const Json& agent) {
    Json off = Json::array();
    for (const std::string_view tool : tool_switches)
        if (!base::flag(base::member(agent, "tools"), tool, true)) off.push_back(tool);
    return off;
}

std::string downloads_folder(store::Connection& db) {
    const store::Record chosen = store::load_record(db, store::Table::settings, "browser-downloads");
    const std::filesystem::path folder = chosen ? base::text(*chosen, "path") : std::string_view{};
    return folder.is_absolute() ? folder.string() : default_downloads_folder();
}

std::string default_downloads_folder() {
    return (platform::downloads_folder() / "Tavrel").string();
}

void add_work_settings(Preparation& preparation) {
    const Json& agent = *preparation.agent;
    const store::Rights rights = store::rights_of_agent(agent);
    if (!store::may_change_files(rights)) return;
    const accounts::Method& method = preparation.method();
    if (!method.agent) throw Failure{"Work modes need a Claude Code, Codex, Gemini CLI or ACP agent account"};

    Json& task = preparation.task;
    task[store::task::mode] = "work";
    const bool is_confined = rights == store::Rights::files;
    task[store::task::access] = store::run_access_value(rights);
    task[store::task::allowed_programs] =
        programs::parse_program_names(base::member(agent, store::task::allowed_programs));
    const bool is_isolated = base::flag(agent, "isolated");
    task["isolated"] = is_isolated;
    if (!base::trim(base::text(agent, "testCommand")).empty())
        task["testCommand"] = base::member(agent, "testCommand");
    if (is_isolated) {
        task[store::task::work_copy] =
            (preparation.profile / "sandboxes" / std::string{base::text(task, "id")}).string();
    }
    const bool has_setup = !is_confined && base::flag(agent, store::task::personal_setup, true);
    task[store::task::personal_setup] = has_setup;
    if (!is_confined && rights == store::Rights::asks) task["alwaysAllow"] = always_allowed_tools(agent);
    if (has_setup) {
        if (base::member(agent, "plugins").is_array()) task["plugins"] = base::member(agent, "plugins");
        add_user_instructions(task);
    }
    if (!is_confined) add_tools(preparation);
}

void adapt_to_account(Json& task, const Json& previous_account) {
    const accounts::Method& method = accounts::method_of(base::member(task, store::task::account));
    if (store::reads_project(task)) {
        task[store::task::mode] = "chat";  // only accounts meant for that may read a project
        task.erase(store::task::work_folder);
    }
    if (!store::may_change_files(store::rights_of_run(task))) return;
    // If the user was to be asked, the new program must not decide instead.
    const bool asks_as_before =
        method.decides == "person" ||
        (!method.decides.empty() && method.decides == accounts::method_of(previous_account).decides);
    if (store::rights_of_run(task) == store::Rights::asks && !asks_as_before) {
        task[store::task::access] = store::run_access_value(store::Rights::files);
        task[store::task::personal_setup] = false;
        for (const char* const name : {"alwaysAllow", "plugins", "pluginsForTask"})
            task.erase(name);
    }
    if (!store::may_leave_its_folder(store::rights_of_run(task)) || method.browser.empty())
        task[store::task::browser] = false;
    task.erase("userInstructions");
    if (base::flag(task, store::task::personal_setup)) add_user_instructions(task);
}

void add_user_instructions(Json& task) {
    const Json& account = base::member(task, store::task::account);
    if (base::text_equals(account, "profile", "default")) return;
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    if (!program || program->method.instructions.empty()) return;
    try {
        const std::string text =
            base::read_file(program->home.folder() / program->method.instructions, 16 << 20);
        const std::string_view instructions = base::first_characters(base::trim(text), 24'000);
        if (base::is_utf8(text) && !instructions.empty()) task["userInstructions"] = instructions;
    } catch (const std::exception&) {
        // There are no readable instructions.
    }
}

}  // namespace runs
