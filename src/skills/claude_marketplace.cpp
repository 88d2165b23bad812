#include <algorithm>
#include <filesystem>

#include "base/failure.h"
#include "base/json_file.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/program_home.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"
#include "skills/user_setup.h"

namespace skills {

namespace {

namespace fs = std::filesystem;

constexpr const char* marketplace = "claude-plugins-official";
constexpr const char* marketplace_source = "anthropics/claude-plugins-official";
constexpr std::chrono::seconds installation_timeout{180};
constexpr std::chrono::seconds listing_timeout{60};
constexpr const char* not_started = "Claude Code could not be started";

fs::path claude_program() {
    const auto program = providers::find_installed(*providers::find_agent_program("claude-code"));
    if (!program) throw Failure{"Claude Code was not found. Connect a Claude account first."};
    return *program;
}

platform::Outcome run(std::vector<std::string> arguments, std::chrono::seconds timeout) {
    const fs::path program = claude_program();
    arguments.insert(arguments.begin(), program.string());
    return base::or_fail(not_started, [&] {
        return platform::run_program(
            {.arguments = std::move(arguments), .environment = providers::agent_environment(program)}, {},
            {.timeout = timeout, .output = 8 << 20, .keep = platform::Limits::beginning});
    });
}

bool is_marketplace_added() {
    const fs::path file = platform::claude_home.folder() / "plugins" / "known_marketplaces.json";
    return base::member(base::read_json_file(file), marketplace).is_object();
}

void check_outcome(const platform::Outcome& outcome) {
    if (outcome.end_reason == platform::Outcome::timed_out)
        throw Failure{"Installing the plugin took too long"};
    if (outcome.end_reason != platform::Outcome::exited) throw Failure{not_started};
    if (outcome.status == 0) return;
    const std::string output = base::valid_utf8(outcome.output + outcome.errors);
    std::string detail;
    for (const std::string_view line : base::lines(output)) {
        detail = base::first_characters(base::trim(line), 300);
        if (!detail.empty()) break;
    }
    throw Failure{"The plugin could not be installed: " + detail};
}

}  // namespace

void install_claude_plugin(const std::string& name) {
    const bool is_plain = std::ranges::all_of(
        name, [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-'; });
    if (name.empty() || name.size() > 64 || !is_plain || name.starts_with('-'))
        throw Failure{"Unknown plugin name"};
    if (!is_marketplace_added())
        check_outcome(run({"plugin", "marketplace", "add", marketplace_source}, installation_timeout));
    check_outcome(run({"plugin", "install", name + "@" + marketplace}, installation_timeout));
}

Json available_claude_plugins() {
    const platform::Outcome outcome = run({"plugin", "list", "--json", "--available"}, listing_timeout);
    const auto answer = base::parse_json(outcome.output);
    if (!answer) throw Failure{"Claude Code did not list its plugins"};
    Json plugins = Json::array();
    for (const Json& plugin : base::array(*answer, "available")) {
        const std::string_view id = base::text(plugin, "pluginId");
        if (!id.ends_with(std::string{"@"} + marketplace)) continue;
        plugins.push_back({{"name", id.substr(0, id.find('@'))},
                           {"description", base::shorten(base::text(plugin, "description"), 260)},
                           {"installs", base::integer(plugin, "installCount")}});
    }
    return plugins;
}

}  // namespace skills
