#include <algorithm>
#include <fmt/format.h>

#include "accounts/api_key.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/json_file.h"
#include "base/text.h"
#include "base/toml.h"
#include "platform/folders.h"
#include "programs/autorun_paths.h"
#include "providers/agent_process.h"
#include "providers/gemini/gemini.h"
#include "providers/tool_servers.h"
#include "store/task_members.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_settings_bytes = 16 << 20;
constexpr const char* cannot_prepare = "Cannot prepare Gemini tools";

constexpr std::string_view no_commands = R"(
[[rule]]
toolName = "run_shell_command"
decision = "deny"
priority = 999
)";

constexpr std::string_view no_changes = R"(
[[rule]]
toolName = ["write_file", "replace"]
decision = "deny"
priority = 999
)";

// Returns a rule that allows a tool. When nobody can be asked, the program offers only those tools of servers
// that a rule allows.
std::string allow_rule(std::string_view tool) {
    return fmt::format("\n[[rule]]\ntoolName = {}\ndecision = \"allow\"\npriority = 998\n",
                       base::serialize_json(tool));
}

// Returns a rule against writing files that other programs run automatically.
std::string deny_autorun_files(const AgentRun& agent) {
    std::vector<std::string> patterns;
    for (const std::string_view name : programs::autorun_names)
        patterns.push_back("/" + base::replace_all(std::string{name}, ".", "\\."));
    for (const fs::path& path : programs::find_autorun_paths(agent.folder)) {
        std::string path_pattern = (agent.folder / path).string();
        std::ranges::replace_if(
            path_pattern, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)) && c != '/'; },
            '.');
        patterns.push_back(std::move(path_pattern));
    }
    const std::string pattern = "\"file_path\":\"[^\"]*(" + base::join(patterns, "|") + ")[/\"]";
    return fmt::format(
        "\n[[rule]]\ntoolName = [\"write_file\", \"replace\"]\nargsPattern = {}\ndecision = \"deny\"\n"
        "priority = 999\n",
        base::serialize_json(pattern));
}

std::string rules(const AgentRun& agent) {
    if (uses_gemini_acp(agent)) return std::string{gemini_restricted_rules}.append(gemini_ask_rules);
    std::string text = std::string{gemini_restricted_rules}.append(no_commands);
    text += may_change_files(agent.rights) ? deny_autorun_files(agent) : std::string{no_changes};
    for (const std::string& name : list_tools(agent.servers, !may_change_files(agent.rights))) {
        const bool is_whole_server = name.starts_with("mcp__user_");
        text += allow_rule(base::replace_all(name, "__", "_") + (is_whole_server ? "_*" : ""));
    }
    return text;
}

// Merges `more` into the settings. Lists of overrides are joined, all other values replaced.
void merge_settings(Json& settings, const Json& more) {
    if (!settings.is_object() || !more.is_object()) {
        settings = more;
        return;
    }
    for (const auto& [name, value] : more.items()) {
        if (name == "customOverrides") {
            Json& list = settings[name];
            if (!list.is_array()) list = Json::array();
            for (const Json& one : value)
                list.push_back(one);
        } else {
            merge_settings(settings[name], value);
        }
    }
}

Json thinking_config(std::string_view level) {
    const auto of_family = [](const char* model, Json thinking_config) {
        return Json{
            {"match", {{"model", model}}},
            {"modelConfig", {{"generateContentConfig", {{"thinkingConfig", std::move(thinking_config)}}}}}};
    };
    return {{"customOverrides",
             {of_family("chat-base-3", {{"thinkingLevel", level}}),
              of_family("chat-base-2.5", {{"thinkingBudget", level == "LOW" ? 1024 : -1}})}}};
}

class RunHome {
  public:
    explicit RunHome(const AgentRun& agent)
        : agent_(agent),
          source_(agent_home(agent.profile_folder(), agent.account) / ".gemini"),
          folder_(agent.run_home / ".gemini") {}

    void make(bool is_confined, const std::optional<std::string>& key) const {
        base::or_fail(cannot_prepare, [&] { base::make_private_folder(folder_); });
        const bool has_sign_in = copy_sign_in();
        Json settings = with_users_settings(build_run_settings(is_confined));
        const Json& chosen =
            base::member(base::member(base::member(settings, "security"), "auth"), "selectedType");
        if (key || (has_sign_in && chosen.is_null())) {
            const char* const type = key ? "gemini-api-key" : "oauth-personal";
            merge_settings(settings, {{"security", {{"auth", {{"selectedType", type}}}}}});
        }
        base::or_fail(cannot_prepare, [&] {
            base::write_file(folder_ / "settings.json", base::serialize_json(settings));
            write_gemini_policies(folder_ / "policies", agent_, is_confined ? rules(agent_) : "");
        });
    }

  private:
    Json build_run_settings(bool is_confined) const {
        const Json& task = agent_.task();
        const bool uses_acp = uses_gemini_acp(agent_);  // it then gets the tool servers through ACP
        Json settings = uses_acp || base::flag(task, "quick") ? Json{{"mcpServers", Json::object()}}
                                                              : describe_tool_servers(agent_.servers);
        if (is_confined && !uses_acp)
            settings["tools"] = {{"exclude", Json::array({"run_shell_command"})}};  // for older versions
        if (is_confined) {  // replaces the user's folders
            Json folders = Json::array();
            if (may_change_files(agent_.rights)) folders.push_back(agent_.folder.string());
            settings["context"] = {{"includeDirectories", std::move(folders)}};
        }
        if (const auto level = effort_name(agent_.program, base::text(task, "effort")))
            settings["modelConfigs"] = thinking_config(*level);
        return settings;
    }

    Json with_users_settings(const Json& run_settings) const {
        Json settings = base::read_json_file(source_ / "settings.json");
        if (!settings.is_object()) settings = Json::object();
        merge_settings(settings, run_settings);
        if (!base::flag(agent_.task(), store::task::personal_setup)) {
            settings["mcpServers"] = run_settings["mcpServers"];
            settings.erase("hooks");
        }
        if (uses_gemini_acp(agent_))
            for (Json& server : settings["mcpServers"])
                if (server.is_object()) server.erase("trust");  // otherwise it wouldn't ask
        return settings;
    }

    bool copy_sign_in() const {
        bool has_sign_in = false;
        for (const char* const name :
             {"oauth_creds.json", "google_accounts.json", "installation_id", "user_id"}) {
            std::error_code error;
            if (!fs::is_regular_file(source_ / name, error)) continue;
            base::or_fail("Cannot prepare the Gemini sign-in for this run", [&] {
                base::write_file(folder_ / name, base::read_file(source_ / name, max_settings_bytes));
            });
            has_sign_in = has_sign_in || std::string_view{name} == "oauth_creds.json";
        }
        return has_sign_in;
    }

    const AgentRun& agent_;
    const fs::path source_;
    const fs::path folder_;
};

std::optional<std::string> key_of(const AgentRun& agent) {
    return accounts::load_api_key(*agent.run.profile().workspace.lock(), base::text(agent.account, "id"));
}

}  // namespace

std::string deny_trusted_servers(const fs::path& home) {
    const Json settings = base::read_json_file(home / ".gemini" / "settings.json");
    std::string text;
    const Json& servers = base::member(settings, "mcpServers");
    if (!servers.is_object()) return text;
    for (const auto& [name, server] : servers.items())
        if (base::flag(server, "trust"))
            text += fmt::format(
                "\n[[rule]]\ntoolName = \"*\"\nmcpName = {}\ndecision = \"deny\"\npriority = 999\n"
                "denyMessage = \"Gemini CLI trusts this server and would not ask. The user can change that "
                "in "
                "its settings.\"\n",
                base::serialize_json(name));
    return text;
}

void write_gemini_policies(const fs::path& folder, const AgentRun& agent, std::string rules) {
    const auto add = [](std::string& text, const Json& rule) {
        text += "\n[[rule]]\n";
        for (const auto& [name, value] : rule.items())
            text += name + " = " + base::serialize_json(value) + "\n";  // same syntax as in JSON
    };
    const auto read = [](const fs::path& file) -> std::string {
        try {
            return base::read_file(file, max_settings_bytes);
        } catch (const std::exception&) {
            return {};  // the user has no such file
        }
    };
    const auto forbid = [&](std::string& text, const std::vector<std::string>& names) {
        add(text, {{"toolName", names}, {"decision", "deny"}, {"priority", 999}});
    };
    for (const std::string& off : base::texts(agent.task(), store::task::tools_off)) {
        if (off == "web") forbid(rules, {"web_fetch", "google_web_search"});
        if (off == "shell") forbid(rules, {"run_shell_command"});
        if (off == "edit") forbid(rules, {"write_file", "replace"});
        if (off == "delegate") forbid(rules, {"invoke_agent"});
    }
    base::make_private_folder(folder);
    base::write_file(folder / "tavrel.toml", rules);

    const fs::path user_folder = platform::gemini_home.folder() / ".gemini";
    int number = 0;  // replaces the name: Gemini CLI ignores the whole folder if a name is not UTF-8
    for (const fs::path& file : base::entries_of(user_folder / "policies")) {
        if (file.extension() != ".toml") continue;
        const Json policy = base::parse_toml(read(file)).value_or(nullptr);
        std::string denied;
        for (const Json& rule : base::array(policy, "rule"))
            if (base::text_equals(rule, "decision", "deny")) add(denied, rule);
        base::write_file(folder / fmt::format("user-{}.toml", ++number), denied);
    }
    const fs::path project = base::text(agent.task(), store::task::work_folder);
    for (const auto& [file, source] : {std::pair{"excluded-by-user.toml", user_folder},
                                       std::pair{"excluded-by-project.toml", project / ".gemini"}}) {
        const Json settings = base::read_json_file(source / "settings.json");
        const auto names = base::texts(base::member(settings, "tools"), "exclude");
        std::string excluded;
        if (!names.empty()) forbid(excluded, names);
        base::write_file(folder / file, excluded);
    }
}

bool uses_gemini_acp(const AgentRun& agent) {
    return agent.rights == store::Rights::asks;
}

void add_gemini_arguments(platform::Program& start, const AgentRun& agent, const AgentInput&) {
    const bool is_confined = agent.rights != store::Rights::everything;
    const auto key = key_of(agent);
    RunHome{agent}.make(is_confined, key);

    platform::Environment& environment = *start.environment;
    environment["GEMINI_CLI_HOME"] = agent.run_home.string();
    environment["GEMINI_CLI_TRUST_WORKSPACE"] = "true";  // required to start
    if (key) environment["GEMINI_API_KEY"] = *key;
    if (is_confined) start_in_empty_folder(start, agent);

    if (uses_gemini_acp(agent)) {  // ACP also selects the model
        start.arguments.push_back("--acp");
        return;
    }
    // In plan mode it never reports that the usage limit is reached, but repeats its request again and again.
    const char* const mode = !may_change_files(agent.rights) ? "default" : is_confined ? "auto_edit" : "yolo";
    for (const char* const argument : {"--output-format", "stream-json", "--approval-mode", mode})
        start.arguments.push_back(argument);
    if (const std::string model{base::text(agent.task(), "model")}; !model.empty()) {
        start.arguments.push_back("--model");
        start.arguments.push_back(model);
    }
}

}  // namespace providers
