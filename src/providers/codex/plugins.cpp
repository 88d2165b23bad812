#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/lock_unless_stopped.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers/codex/codex.h"
#include "providers/codex/setup.h"
#include "providers/plugin_notes.h"

namespace providers {

namespace {

using Names = std::vector<std::string>;
using Path = std::filesystem::path;

constexpr std::chrono::seconds installation_timeout{90};

CodexSetup read_user_setup() {
    return read_codex_setup(platform::codex_home.folder());
}

bool is_installed(const Path& home, const std::string& plugin) {
    const std::size_t at = plugin.find('@');
    return !base::entries_of(home / "plugins" / "cache" / plugin.substr(at + 1) / plugin.substr(0, at))
                .empty();
}

bool install(const platform::Program& start, const std::string& plugin, const Names& settings,
             std::stop_token stop) {
    platform::Program installation{.arguments = {start.arguments.front(), "plugin", "add", plugin},
                                   .environment = start.environment};
    add_codex_settings(installation, settings);
    try {
        const auto outcome = platform::run_program(
            installation, {},
            {.timeout = installation_timeout, .keep = platform::Limits::end, .stop = std::move(stop)});
        return outcome.end_reason == platform::Outcome::exited && outcome.status == 0;
    } catch (const Failure&) {
        return false;
    }
}

// Installs plugins one at a time, because Codex keeps a single list of them. A failed installation is not
// repeated before the next start of the app, so that runs don't wait for it every time.
void install_missing(const platform::Program& start, const AgentRun& agent, const Path& home,
                     const Names& plugins, const Names& settings) {
    static std::timed_mutex mutex;
    static std::set<std::string> failed;
    const auto held = base::lock_unless_stopped(mutex, agent.run.stop());
    if (!held) throw Failure{"Run cancelled"};
    for (const std::string& plugin : plugins) {
        const std::string key = home.string() + "|" + plugin;
        if (is_installed(home, plugin) || failed.contains(key)) continue;
        if (install(start, plugin, settings, agent.run.stop())) continue;
        if (agent.run.is_stopped()) throw Failure{"Run cancelled"};
        failed.insert(key);
        agent.run.add_notice("Codex plugins not installed for this run: " + plugin);
    }
}

void add_servers(platform::Program& start, const AgentRun& agent, const Path& home, const CodexSetup& setup) {
    if (!supports_option(agent.file, "<CONFIG_PROFILE_V2>")) {
        agent.run.add_notice("This Codex is too old for the user's own tool servers");
        return;
    }
    const std::string run = agent.run.id();
    const std::string profile = write_codex_servers(home, run, setup);
    agent.run.defer([home, run] { remove_codex_servers(home, run); });
    const auto behind_exec = start.arguments.begin() + 2;  // "resume" doesn't accept this option
    start.arguments.insert(behind_exec, {"--profile", profile});
}

}  // namespace

void copy_codex_deny_rules(const AgentRun& agent) {
    if (base::text_equals(agent.account, "profile", "default")) return;
    std::string rules;
    for (const Path& file : base::entries_of(platform::codex_home.folder() / "rules")) {
        if (file.extension() != ".rules") continue;
        try {
            rules += codex_deny_rules(base::read_file(file, 1 << 20));
        } catch (const std::exception&) {
            // Ignored: Codex can't read the file either.
        }
    }
    const Path folder = agent_home(agent.profile_folder(), agent.account) / "rules";
    if (rules.empty() && !std::filesystem::exists(folder)) return;
    base::or_fail("Cannot create task workspace", [&] {
        base::make_private_folder(folder);
        base::write_file(folder / "forbidden-by-the-person.rules", rules);
    });
}

void add_personal_setup(platform::Program& start, const AgentRun& agent) {
    if (base::text_equals(agent.account, "profile", "default")) return;
    const Path home = agent_home(agent.profile_folder(), agent.account);
    const CodexSetup whole = read_user_setup();
    const auto chosen = select_codex_setup(whole, base::texts(agent.task(), "plugins"));
    const CodexSetup& used = chosen ? *chosen : whole;

    Names settings = codex_marketplace_arguments(used);
    install_missing(start, agent, home, used.plugins, settings);
    if (chosen) {
        for (const std::string& plugin : enabled_codex_plugins(home)) {
            if (std::ranges::count(chosen->plugins, plugin) == 0)
                settings.push_back("plugins." + plugin + ".enabled=false");
        }
    }
    add_codex_settings(start, settings);
    if (!used.servers.empty()) add_servers(start, agent, home, used);
    const auto needs_apps = [](const std::string& plugin) {
        return plugin.ends_with("@openai-curated-remote");
    };
    if (chosen && chosen->servers.empty() && std::ranges::none_of(chosen->plugins, needs_apps)) {
        start.arguments.push_back("--disable");
        start.arguments.push_back("apps");
    }
}

std::string missing_codex_setup_note(const AgentRun& agent) {
    if (!may_leave_its_folder(agent.rights))
        return no_plugins_note("the user's own Codex setup (plugins, apps, connectors)", "Full auto");
    const CodexSetup setup = read_user_setup();
    Names names = setup.plugins;
    for (const auto& [server, table] : setup.servers)
        names.push_back(server);
    return codex_setup_note(names, agent.rights == store::Rights::asks);
}

Json choose_codex_plugins(const Names& names) {
    const auto chosen = select_codex_setup(read_user_setup(), names);
    if (!chosen) return nullptr;
    Json plugins = chosen->plugins;
    for (const auto& server : chosen->servers)
        plugins.push_back(server.first);
    return plugins;
}

}  // namespace providers
