#include "providers/codex/setup.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/toml.h"
#include "platform/login_shell.h"
#include "providers/codex/codex.h"

namespace providers {

namespace {

constexpr std::size_t max_config_bytes = 16 << 20;
const std::string profile_prefix = "tavrel-";
constexpr std::string_view profile_extension = ".config.toml";

// Returns Codex's settings, empty if there are none or Codex can't read them either.
Json read_config(const std::filesystem::path& codex_home) {
    try {
        const auto config = base::parse_toml(base::read_file(codex_home / "config.toml", max_config_bytes));
        return config ? *config : Json::object();
    } catch (const Failure&) {
        return Json::object();
    }
}

// Returns the value as TOML, in which strings are written as in JSON.
std::string write_toml(const Json& value) {
    if (!value.is_structured()) return base::serialize_json(value);
    std::vector<std::string> parts;
    for (const auto& [key, item] : value.items())
        parts.push_back(value.is_array() ? write_toml(item)
                                         : base::serialize_json(key) + "=" + write_toml(item));
    const std::string inside = base::join(parts, ",");
    return value.is_array() ? "[" + inside + "]" : "{" + inside + "}";
}

bool is_plugin_name(std::string_view name) {
    return base::is_plain_id(name) && name.size() <= 100;
}

// Returns the name by which Codex can load the plugin from outside the user's setup, where some marketplaces
// have other names. nullopt if it can't.
std::optional<std::string> loadable_plugin(const std::string& id) {
    const std::size_t at = id.find('@');
    if (at == std::string::npos) return std::nullopt;
    const std::string name = id.substr(0, at), marketplace = id.substr(at + 1);
    if (!is_plugin_name(name) || !is_plugin_name(marketplace) || marketplace == "openai-bundled")
        return std::nullopt;
    return marketplace == "openai-curated" ? name + "@openai-curated-remote" : id;
}

bool is_variable(std::string_view name) {
    return is_plugin_name(name) && name.find('-') == name.npos && !(name[0] >= '0' && name[0] <= '9');
}

// Passes a server's variables through the environment, because they often contain keys. Their new names
// conflict with neither Codex nor another server. Commands that the agent runs find them empty.
class SecretVariables {
  public:
    SecretVariables(const std::string& server, platform::Environment& environment,
                    std::vector<std::string>& overrides)
        : start_("TAVREL_" + base::replace_all(server, "-", "_") + "_"),
          environment_(environment),
          overrides_(overrides) {}

    std::string add(std::string_view name, const std::string& value) {
        std::string variable = start_ + std::string{name};
        environment_[variable] = value;
        overrides_.push_back(fmt::format("shell_environment_policy.set.{}=\"\"", variable));
        return variable;
    }

  private:
    const std::string start_;
    platform::Environment& environment_;
    std::vector<std::string>& overrides_;
};

// Moves the server's variables to the environment. The server is started by a shell that restores their
// names.
void move_variables_to_environment(Json& server, SecretVariables& secrets) {
    const Json variables = base::member(server, "env");
    server.erase("env");
    if (!variables.is_object() || variables.empty()) return;
    std::string script;
    Json passed = base::array(server, "env_vars");
    for (const auto& [variable, value] : variables.items()) {
        if (!value.is_string() || !is_variable(variable)) continue;
        const std::string stored = secrets.add(variable, value);
        passed.push_back(stored);
        script += fmt::format("export {}=\"${}\"; ", variable, stored);
    }
    Json arguments{"-c", script + "exec \"$@\"", "sh", base::text(server, "command")};
    for (const Json& argument : base::array(server, "args"))
        arguments.push_back(argument);
    server.update({{"command", "/bin/sh"}, {"args", std::move(arguments)}, {"env_vars", std::move(passed)}});
}

void move_keys_to_environment(Json& service, platform::Environment& environment,
                              std::vector<std::string>& overrides) {
    SecretVariables secrets{"service", environment, overrides};
    if (const auto key = base::optional_text(service, "experimental_bearer_token")) {
        service.erase("experimental_bearer_token");
        service["env_key"] = secrets.add("key", *key);
    }
    Json named = base::member(service, "env_http_headers");
    if (!named.is_object()) named = Json::object();
    const Json headers = base::member(service, "http_headers");
    for (const auto& [header, value] : headers.items())
        if (headers.is_object() && value.is_string())
            named[header] = secrets.add("header_" + std::to_string(named.size()), value.get<std::string>());
    service.erase("http_headers");
    if (!named.empty()) service["env_http_headers"] = named;

    // Adds the variables that the settings name, since some of them are otherwise removed from the
    // environment of agents.
    named["key"] = base::member(service, "env_key");
    for (const auto& [_, variable] : named.items()) {
        if (!variable.is_string() || environment.contains(variable.get<std::string>())) continue;
        const auto inherited = platform::user_environment_variable(variable.get<std::string>());
        if (inherited) environment[variable.get<std::string>()] = *inherited;
    }
}

void add_settings(std::vector<std::string>& overrides, const char* section, const std::string& name,
                  const Json& table) {
    for (const auto& [key, value] : table.items())
        if (is_plugin_name(key))
            overrides.push_back(fmt::format("{}.{}.{}={}", section, name, key, write_toml(value)));
}

template <class Use>
void for_each_table(const Json& config, const char* section, Use&& use) {
    const Json& entries = base::member(config, section);
    if (!entries.is_object()) return;
    for (const auto& [name, table] : entries.items())
        if (table.is_object()) use(name, table);
}

bool is_selected(std::string_view id, const std::vector<std::string>& names) {
    const std::string full = base::ascii_lower(id);
    return std::ranges::any_of(names, [&](const std::string& asked) {
        const std::string name = base::ascii_lower(base::trim(asked));
        return name == full || name == full.substr(0, full.find('@'));
    });
}

}  // namespace

CodexSetup read_codex_setup(const std::filesystem::path& codex_home) {
    const Json config = read_config(codex_home);
    CodexSetup setup;
    for_each_table(config, "marketplaces", [&](const std::string& name, const Json& table) {
        if (is_plugin_name(name)) setup.marketplaces.emplace(name, table);
    });
    for_each_table(config, "plugins", [&](const std::string& id, const Json& table) {
        if (!base::flag(table, "enabled")) return;
        if (const auto plugin = loadable_plugin(id)) setup.plugins.push_back(*plugin);
    });
    for_each_table(config, "mcp_servers", [&](const std::string& name, const Json& table) {
        // A server that starts Codex with another home belongs to that home.
        const bool is_nested = !base::member(base::member(table, "env"), "CODEX_HOME").is_null();
        if (is_plugin_name(name) && base::flag(table, "enabled", true) && !is_nested)
            setup.servers.emplace(name, table);
    });
    return setup;
}

std::string codex_deny_rules(std::string_view rules) {
    constexpr std::string_view start = "prefix_rule(";
    std::string found;
    for (std::size_t at = rules.find(start); at != rules.npos; at = rules.find(start, at + 1)) {
        char quote = 0;
        std::size_t end = at + start.size();
        for (; end < rules.size() && (quote || rules[end] != ')'); ++end) {
            if (quote && rules[end] == '\\')
                ++end;
            else if (quote ? rules[end] == quote : rules[end] == '"' || rules[end] == '\'')
                quote = quote ? 0 : rules[end];
        }
        if (end >= rules.size()) break;
        const std::string_view rule = rules.substr(at, end + 1 - at);
        const bool is_comment =
            rules.substr(0, at).find_last_of("#") + 1 > rules.substr(0, at).find_last_of("\n") + 1;
        const bool forbids = rule.find("\"forbidden\"") != rule.npos || rule.find("'forbidden'") != rule.npos;
        if (!is_comment && forbids) found.append(rule).append("\n");
    }
    return found;
}

std::optional<CodexSetup> select_codex_setup(const CodexSetup& setup, const std::vector<std::string>& names) {
    CodexSetup chosen{.marketplaces = setup.marketplaces};
    for (const std::string& plugin : setup.plugins)
        if (is_selected(plugin, names)) chosen.plugins.push_back(plugin);
    for (const auto& [name, table] : setup.servers)
        if (is_selected(name, names)) chosen.servers.emplace(name, table);
    if (chosen.plugins.empty() && chosen.servers.empty()) return std::nullopt;
    return chosen;
}

bool codex_trusts_any(const std::filesystem::path& codex_home, const std::set<std::string>& folders) {
    bool trusts = false;
    for_each_table(read_config(codex_home), "projects", [&](const std::string& folder, const Json& table) {
        trusts |= folders.contains(folder) && base::text_equals(table, "trust_level", "trusted");
    });
    return trusts;
}

std::vector<std::string> enabled_codex_plugins(const std::filesystem::path& codex_home) {
    std::vector<std::string> plugins;
    for_each_table(read_config(codex_home), "plugins", [&](const std::string& id, const Json& table) {
        const std::size_t at = id.find('@');
        if (base::flag(table, "enabled") && at != id.npos && is_plugin_name(id.substr(0, at)) &&
            is_plugin_name(id.substr(at + 1)))
            plugins.push_back(id);
    });
    return plugins;
}

std::vector<std::string> codex_server_arguments(const std::string& name, Json server,
                                                platform::Environment& environment) {
    std::vector<std::string> overrides;
    if (!is_plugin_name(name)) return overrides;
    SecretVariables secrets{name, environment, overrides};
    move_variables_to_environment(server, secrets);
    add_settings(overrides, "mcp_servers", name, server);
    return overrides;
}

std::vector<std::string> codex_marketplace_arguments(const CodexSetup& setup) {
    std::vector<std::string> overrides;
    for (const auto& [name, table] : setup.marketplaces)
        add_settings(overrides, "marketplaces", name, table);
    return overrides;
}

std::string write_codex_servers(const std::filesystem::path& home, const std::string& run,
                                const CodexSetup& setup) {
    std::string text = "[mcp_servers]\n";
    for (const auto& [name, table] : setup.servers)
        text += base::serialize_json(name) + " = " + write_toml(table) + "\n";
    const std::string name = profile_prefix + run;
    base::or_fail("Cannot create task workspace",
                  [&] { base::write_file(home / (name + std::string{profile_extension}), text); });
    return name;
}

void remove_codex_servers(const std::filesystem::path& home, std::string_view run) {
    std::error_code ignored;
    for (const auto& file : base::entries_of(home)) {
        const std::string name = file.filename();
        if (name.starts_with(profile_prefix + std::string{run}) && name.ends_with(profile_extension))
            std::filesystem::remove(file, ignored);
    }
}

std::vector<std::string> codex_service_arguments(const std::filesystem::path& codex_home,
                                                 platform::Environment& environment) {
    const Json config = read_config(codex_home);
    std::vector<std::string> overrides;
    const auto keep = [&](const char* name) {
        if (const auto value = base::optional_text(config, name))
            overrides.push_back(fmt::format("{}={}", name, write_toml(*value)));
    };
    for (const char* const name :
         {"model_provider", "openai_base_url", "chatgpt_base_url", "cli_auth_credentials_store"})
        keep(name);
    const std::string id{base::text(config, "model_provider")};
    Json service = base::member(base::member(config, "model_providers"), id);
    if (!service.is_object()) return overrides;
    keep("model");  // the service doesn't know the default model
    move_keys_to_environment(service, environment, overrides);
    Json services;
    services[id] = std::move(service);
    overrides.push_back("model_providers=" + write_toml(services));
    return overrides;
}

void add_codex_sign_in(platform::Program& start, const std::filesystem::path& home) {
    if (std::ranges::count(start.arguments, "--ignore-user-config") > 0)
        add_codex_settings(start, codex_service_arguments(home, *start.environment));
}

void add_codex_settings(platform::Program& start, const std::vector<std::string>& settings) {
    for (const std::string& setting : settings)
        start.arguments.insert(start.arguments.end(), {"-c", setting});
}

}  // namespace providers
