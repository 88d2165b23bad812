#include <algorithm>
#include <fmt/format.h>
#include <tavrel_version.h>

#include "accounts/agent_command.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/redact.h"
#include "base/text.h"
#include "folders/folder_checks.h"
#include "platform/folders.h"
#include "platform/program_home.h"
#include "providers/acp/acp.h"
#include "providers/acp/agent_quirks.h"
#include "providers/agent_process.h"
#include "providers/claude/claude.h"
#include "providers/codex/permissions.h"
#include "providers/deny_rules.h"
#include "providers/gemini/gemini.h"
#include "providers/tool_servers.h"
#include "store/records.h"
#include "store/task_members.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr int no_sign_in = -32000;
constexpr const char* not_prepared = "Cannot prepare the agent's folder";

// Adds the argument for a folder with policies: `rules`, and the restrictions that apply with every right.
void add_gemini_policies(platform::Program& start, const AgentRun& agent, std::string rules = {}) {
    const fs::path policies = agent.setup_folder / "policies";
    base::or_fail(not_prepared, [&] { write_gemini_policies(policies, agent, std::move(rules)); });
    start.arguments.insert(start.arguments.end(), {"--admin-policy", policies.string()});
}

void restrict_gemini(platform::Program& start, const AgentRun& agent) {
    start_in_empty_folder(start, agent);
    std::string rules = std::string{gemini_restricted_rules}.append(gemini_ask_rules);
    if (!may_leave_its_folder(agent.rights)) rules += gemini_ask_to_read_rules;
    rules += deny_trusted_servers(acp::home_of(start, platform::gemini_home));
    add_gemini_policies(start, agent, std::move(rules));
    start.arguments.insert(start.arguments.end(), {"--include-directories", agent.folder.string()});
}

// Permissions of OpenCode, which has no modes. Its settings define what it asks for, and the last matching
// rule applies. A rule with the same name as one of the user's would take its place instead of coming last.
// So these names differ: their last letter is the wildcard "?".
Json opencode_permissions(const AgentRun& agent) {
    Json allowed = Json::object();
    const auto rule = [&](std::string name) -> Json& {
        name.back() = '?';
        return allowed[name];
    };
    for (const std::string& name : list_tools(agent.servers, !may_change_files(agent.rights))) {
        const std::string tool = base::replace_all(name.substr(std::string_view{"mcp__"}.size()), "__", "_");
        (name.starts_with("mcp__user_") ? allowed[tool + "_*"] : rule(tool)) = "allow";
    }
    const char* const others = may_change_files(agent.rights) ? "ask" : "deny";
    allowed["**"] = others;
    rule("external_directory") = {{"*", others}, {(agent.folder / "**").string(), "allow"}};
    if (may_change_files(agent.rights)) {
        // Denies the user's own subagents, which have permissions of their own.
        rule("task") = {{"*", "deny"}, {"explore", others}, {"general", others}};
    } else {
        for (const char* const name : {"read", "grep", "glob", "list"})
            rule(name) = "allow";
    }
    return allowed;
}

// Returns settings with an OpenCode agent that only Tavrel's sessions use. Permissions that the user has
// given to a single agent override general ones, and the user or a plugin may have replaced the default
// agent.
Json opencode_settings(const Json& permissions) {
    const Json helper = {{"permission", permissions}};
    Json own = helper;
    own["mode"] = "primary";
    return {{"agent", {{acp::opencode_agent, own}, {"explore", helper}, {"general", helper}}}};
}

// Turns off analytics. If Codex can't reach their host, it delays the next message by seconds.
Json no_statistics() {
    return {{"analytics", {{"enabled", false}}}};
}

// Restricts Codex by settings, because it reads files with commands, which its modes run without asking.
Json codex_settings(const AgentRun& agent) {
    const bool asks = may_leave_its_folder(agent.rights);
    Json settings = as_codex_settings(asks                             ? codex_ask_permissions(agent)
                                      : may_change_files(agent.rights) ? codex_edit_permissions(agent)
                                                                       : codex_read_permissions(agent));
    settings["features"] = {{"hooks", false}};  // the user's own hooks could answer for the user
    if (!asks) settings["features"]["shell_tool"] = false;
    settings.update(no_statistics());
    settings["projects"] = {{agent.folder.string(), {{"trust_level", "untrusted"}}}};
    return settings;
}

// Writes a file for Qwen Code and names it in the environment variable.
void set_up_qwen(platform::Environment& environment, const AgentRun& agent, const char* variable,
                 const char* file, const Json& content) {
    const fs::path path = agent.setup_folder / file;
    base::or_fail(not_prepared, [&] { base::write_file(path, base::serialize_json(content)); });
    environment[variable] = path.string();
}

// Defaults for Qwen Code; the user's settings override them. Its automatic memory would cost a second
// request for each message. With more retries, it would repeat requests for most of an hour after the usage
// limit is reached.
Json qwen_defaults() {
    return {{"memory", {{"enableManagedAutoMemory", false}}},
            {"model", {{"generationConfig", {{"maxRetries", 1}}}}}};
}

// Restricts Qwen Code by settings, because its modes run commands without asking, and the user's own
// rules and hooks may allow everything else. It also runs commands from a folder's settings unless the folder
// is marked as untrusted.
void restrict_qwen(platform::Environment& environment, const AgentRun& agent) {
    const bool asks = may_leave_its_folder(agent.rights);
    Json permissions = {{"deny", read_deny_rules(agent, platform::qwen_home)},
                        {"ask", {"edit", "web_fetch"}}};
    for (const char* const tool : {"run_shell_command", "monitor"})
        permissions[asks ? "ask" : "deny"].push_back(tool);
    if (!asks) permissions["ask"].push_back("read_file");
    const Json settings = {{"security", {{"folderTrust", {{"enabled", true}}}}},
                           {"disableAllHooks", true},
                           {"permissions", permissions}};
    const Json trust = {{agent.folder.string(), "DO_NOT_TRUST"}};
    set_up_qwen(environment, agent, "QWEN_CODE_SYSTEM_SETTINGS_PATH", "qwen.json", settings);
    set_up_qwen(environment, agent, "QWEN_CODE_TRUSTED_FOLDERS_PATH", "qwen-trust.json", trust);
}

// Sets the restrictions for all known programs, since the command may start any of them in the end. Programs
// ignore variables that they don't know.
void restrict_programs(platform::Environment& environment, const AgentRun& agent) {
    environment["CODEX_CONFIG"] = base::serialize_json(codex_settings(agent));
    restrict_qwen(environment, agent);
    environment["OPENCODE_DISABLE_PROJECT_CONFIG"] = "1";
}

}  // namespace

AgentProgram acp_program() {
    return {.method = *accounts::find_method("acp"),
            .home = {"", ""},
            .sign_in_hint = "Sign in here, then leave the program.",
            .needs_single_text = true,
            .needs_file_tools = true,
            .add_arguments = acp::add_arguments,
            .prepare = acp::prepare,
            .run_session = acp::run_session};
}

std::optional<fs::path> find_acp_program(const Json& account) {
    const fs::path program = folders::expand_tilde(accounts::agent_command(account).program);
    if (!program.is_absolute()) return find_installed(program.string());
    if (!is_program(program)) return std::nullopt;
    return program;
}

namespace acp {

store::Record find_sign_in_account(store::Profile& profile, const Json& account) {
    const std::string_view id = base::text(account, "homeAccount");
    if (id.empty()) return nullptr;
    const store::Record owner =
        store::load_record_strict(*profile.workspace.lock(), store::Table::accounts, id);
    if (!owner) throw Failure{"The account chosen for the agent's sign-in no longer exists"};
    if (base::text_equals(*owner, "profile", "default"))
        throw Failure{"Choose an account with its own Tavrel profile for the agent's sign-in"};
    const AgentProgram* const program = find_agent_program(base::text(*owner, "method"));
    if (!program || std::string_view{program->home.variable}.empty())
        throw Failure{"The agent's sign-in can come from a Codex, Claude or Gemini account"};
    return owner;
}

platform::Program prepare(store::Profile& profile, const Json& account) {
    const accounts::AgentCommand command = accounts::agent_command(account);
    const auto program = find_acp_program(account);
    if (!program) {
        throw Failure{fmt::format("{} is not installed on this computer or not on PATH.{}", command.program,
                                  command.install.empty() ? "" : " Install it first: " + command.install)};
    }
    platform::Environment environment = agent_environment(*program);
    // Lets programs that read the same folder use the borrowed sign-in.
    if (const store::Record owner = find_sign_in_account(profile, account))
        environment[agent_program_of(*owner).home.variable] = agent_home(profile.folder, *owner).string();
    environment["QWEN_ENGINE"] = "legacy";  // the engine of Qwen Code 1.0 ignores Tavrel's restrictions
    return {.arguments = {program->string()}, .environment = std::move(environment)};
}

void add_arguments(platform::Program& start, const AgentRun& agent, const AgentInput&) {
    const accounts::AgentCommand command = accounts::agent_command(agent.account);
    start.arguments.insert(start.arguments.end(), command.arguments.begin(), command.arguments.end());
    if (is_gemini_cli(command.program)) (*start.environment)["GEMINI_CLI_TRUST_WORKSPACE"] = "true";
    (*start.environment)["CODEX_CONFIG"] = base::serialize_json(no_statistics());
    set_up_qwen(*start.environment, agent, "QWEN_CODE_SYSTEM_DEFAULTS_PATH", "qwen-defaults.json",
                qwen_defaults());
    const bool is_full = agent.rights == store::Rights::everything;
    if (is_full && base::texts(agent.task(), store::task::tools_off).empty()) return;
    const Json permissions = opencode_permissions(agent);
    (*start.environment)["OPENCODE_PERMISSION"] = base::serialize_json(permissions);
    (*start.environment)["OPENCODE_CONFIG_CONTENT"] = base::serialize_json(opencode_settings(permissions));
    (*start.environment)[claude_restrict_variable] = "1";
    const bool is_gemini = is_gemini_cli(command.program);
    if (is_full) {
        if (is_gemini) add_gemini_policies(start, agent);
        return;
    }
    restrict_programs(*start.environment, agent);
    if (is_gemini) restrict_gemini(start, agent);
    if (fs::path{command.program}.filename() == "opencode") start_in_empty_folder(start, agent);
}

bool is_gemini_cli(const fs::path& program) {
    return program.filename() == "gemini";
}

fs::path home_of(const platform::Program& start, const platform::ProgramHome& home) {
    const auto moved = start.environment->find(home.variable);
    return moved == start.environment->end() ? home.folder() : fs::path{moved->second};
}

std::atomic<std::chrono::milliseconds> initialize_timeout{std::chrono::minutes{3}};

Json initialize_request() {
    return {{"jsonrpc", "2.0"},
            {"id", 1},
            {"method", "initialize"},
            {"params",
             {{"protocolVersion", 1},
              {"clientCapabilities",
               {{"fs", {{"readTextFile", false}, {"writeTextFile", false}}}, {"terminal", false}}},
              {"clientInfo", {{"name", "tavrel"}, {"title", "Tavrel"}, {"version", platform::version}}}}}};
}

void check_version(const Json& initialized) {
    if (base::member(initialized, "protocolVersion") != 1)
        throw Failure{"The agent speaks another version of ACP than Tavrel"};
}

bool is_limit_message(std::string_view words) {
    constexpr std::string_view phrases[] = {"quota reached", "quota exceeded", "exceeded your current quota",
                                            "usage limit reached", "exceeded retry limit, last status: 429"};
    const std::string lowered = base::lower(words);
    return std::ranges::any_of(phrases,
                               [&](std::string_view phrase) { return lowered.find(phrase) != lowered.npos; });
}

void throw_agent_error(const Json& error) {
    const std::string message = base::redacted_summary(base::text(error, "message", "error"));
    const Json& code = base::member(error, "code");
    const Json& data = base::member(error, "data");
    // Checks for a usage limit first, because such a message may also mention the sign-in.
    if (code == -32003 || code == 429 || base::text_equals(data, "errorKind", "rate_limit") ||
        is_limit_message(message))
        throw Failure{"The agent answered with an error: " + message, limit_reached};
    const std::string lowered = base::lower(message + " " + base::serialize_json(data));
    const auto names = [&](const char* word) { return lowered.find(word) != std::string::npos; };
    if (code == no_sign_in || names("auth") || names("login") || names("sign in")) {
        throw Failure{
            "The agent needs a sign-in first: open a terminal, start the agent once and sign in, then try "
            "again (" +
                message + ")",
            signed_out};
    }
    throw Failure{"The agent answered with an error: " + message};
}

}  // namespace acp

}  // namespace providers
