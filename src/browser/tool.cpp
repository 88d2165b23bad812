#include "browser/tool.h"

#include <charconv>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json_file.h"
#include "base/lock_unless_stopped.h"
#include "base/text.h"
#include "net/hosts.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/login_shell.h"

namespace browser {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view package = "chrome-devtools-mcp";
constexpr std::string_view version = "1.12.0";
constexpr const char* script = "node_modules/chrome-devtools-mcp/build/src/bin/chrome-devtools-mcp.js";
constexpr std::chrono::seconds install_timeout{180};

// Whether this version of Node.js, such as "v20.19.5", can run the tool.
bool is_new_enough(std::string_view reported) {
    const auto number = [](std::string_view text) {
        int value = 0;
        std::from_chars(text.data(), text.data() + text.size(), value);
        return value;
    };
    const auto parts = base::split(base::trim(reported).substr(reported.starts_with('v')), '.');
    return parts.size() > 1 && std::pair{number(parts[0]), number(parts[1])} >= std::pair{20, 19};
}

bool can_run_tool(const fs::path& node) {
    try {
        const auto answer = platform::run_program({.arguments = {node.string(), "--version"}}, {},
                                                  {.timeout = std::chrono::seconds{10}});
        return answer.end_reason != platform::Outcome::exited || is_new_enough(answer.output);
    } catch (const Failure&) {
        return false;
    }
}

// Finds npm, which each installer of Node.js puts in a different place.
std::optional<fs::path> find_npm(const fs::path& node) {
    std::vector<fs::path> candidates{node.parent_path() / "node_modules/npm/bin/npm-cli.js"};
    std::error_code error;
    for (const fs::path& launcher : {node.parent_path() / "npm", node}) {
        const fs::path resolved = fs::canonical(launcher, error);
        if (resolved.filename() == "npm-cli.js") candidates.push_back(resolved);
        for (const fs::path& start : {launcher, resolved}) {
            const fs::path root = start.parent_path().parent_path();
            for (const char* const subfolder : {"lib", "libexec/lib"})
                candidates.push_back(root / subfolder / "node_modules/npm/bin/npm-cli.js");
        }
    }
    const auto found = std::ranges::find_if(
        candidates, [&](const fs::path& candidate) { return fs::is_regular_file(candidate, error); });
    return found == candidates.end() ? std::nullopt : std::optional{*found};
}

// Returns a Node.js that can run the tool, preferably one with npm next to it. A launcher that only selects
// an installed version has none.
fs::path find_node_executable() {
    std::vector<fs::path> folders;
    const std::string path = platform::search_path_with_node();
    for (const std::string_view folder : base::split(path, ':'))
        folders.emplace_back(folder);
    // Users often install another version because the system's own one is too old.
    for (const fs::path& folder : platform::installer_folders())
        folders.push_back(folder);
    std::optional<fs::path> without_npm;
    for (const fs::path& folder : folders) {
        const auto node = platform::find_program("node", folder.string());
        if (!node || (without_npm && !find_npm(*node)) || !can_run_tool(*node)) continue;
        if (find_npm(*node)) return *node;
        without_npm = node;
    }
    if (!without_npm) throw Failure{"Install Node.js 20.19 or later to enable browser tools"};
    return *without_npm;
}

bool is_browser_tool_installed(const fs::path& root) {
    const Json reported = base::read_json_file(root / "node_modules" / package / "package.json");
    std::error_code error;
    return base::text_equals(reported, "name", package) && base::text_equals(reported, "version", version) &&
           fs::is_regular_file(root / script, error);
}

// Returns an environment without the user's npm settings, such as another registry or a key for it.
platform::Environment npm_environment(const fs::path& staging) {
    platform::Environment environment = platform::user_environment();
    std::erase_if(environment, [](const auto& variable) {
        return variable.first == "NODE_OPTIONS" || variable.first == "NODE_PATH" ||
               base::ascii_lower(variable.first).starts_with("npm_config_");
    });
    for (const char* const name : {"user", "global"}) {
        const fs::path settings = staging / fmt::format("{}.npmrc", name);
        base::or_fail("Cannot isolate npm configuration", [&] { base::write_file(settings, ""); });
        environment[name == std::string_view{"user"} ? "NPM_CONFIG_USERCONFIG" : "NPM_CONFIG_GLOBALCONFIG"] =
            settings.string();
    }
    return environment;
}

void run_browser_tool_npm_install(const fs::path& node, const fs::path& folder, const fs::path& staging,
                                  const std::stop_token& stop) {
    const auto npm = find_npm(node);
    if (!npm) throw Failure{"npm was not found next to Node.js; repair its installation"};
    const std::string origin = net::service_origin("npm");
    const platform::Program install{
        .arguments = {node.string(), npm->string(), "install", "--prefix", staging.string(),
                      fmt::format("{}@{}", package, version), "--ignore-scripts", "--omit=dev", "--no-audit",
                      "--no-fund", "--save-exact", "--engine-strict",
                      "--registry=" + net::test_redirect(origin).value_or(origin), "--cache",
                      (folder / "npm-cache").string(),
                      // Otherwise a run would wait for minutes if the registry is unreachable.
                      "--fetch-retries=0", "--fetch-timeout=20000"},
        .environment = npm_environment(staging)};
    const platform::Outcome outcome = base::or_fail("Cannot start the first browser tool installation", [&] {
        return platform::run_program(
            install, {}, {.timeout = install_timeout, .keep = platform::Limits::end, .stop = stop});
    });
    if (outcome.end_reason == platform::Outcome::stopped) throw Failure{"Run cancelled"};
    if (outcome.end_reason == platform::Outcome::timed_out)
        throw Failure{"Browser tool installation timed out; retry when online"};
    if (outcome.status != 0)
        throw Failure{"Browser tool installation failed; check Node.js and the network, then retry"};
}

constexpr std::string_view staging_prefix = ".tmp", invalid_prefix = "invalid-browser-tool-";

// Removes what killed processes and earlier releases have left.
void remove_leftovers(const fs::path& folder, const fs::path& target) {
    for (const fs::path& entry : base::entries_of(folder)) {
        const std::string name = entry.filename();
        const bool is_ours =
            name.starts_with(staging_prefix) || name.starts_with(invalid_prefix) || name.starts_with(package);
        if (is_ours && entry != target) base::remove_recursively(entry);
    }
}

class Staging {
  public:
    explicit Staging(const fs::path& folder)
        : path_(folder / (std::string{staging_prefix} + base::hex(base::random_bytes(3)))) {
        base::or_fail("Cannot stage the browser tool", [&] { base::make_private_folder(path_); });
    }
    ~Staging() {
        std::error_code ignored;
        fs::remove_all(path_, ignored);
    }
    Staging(const Staging&) = delete;
    const fs::path& path() const { return path_; }

  private:
    const fs::path path_;
};

void install(const fs::path& node, const fs::path& folder, const fs::path& target,
             const std::stop_token& stop) {
    remove_leftovers(folder, target);
    const Staging staging_folder{folder};
    run_browser_tool_npm_install(node, folder, staging_folder.path(), stop);
    if (!is_browser_tool_installed(staging_folder.path()))
        throw Failure{"The browser tool installation did not validate"};
    std::error_code error;
    if (fs::exists(target)) {
        const fs::path invalid_copy = folder / (std::string{invalid_prefix} + base::new_uuid());
        fs::rename(target, invalid_copy, error);
        if (error) throw Failure{"Cannot replace the invalid browser tool cache"};
        fs::remove_all(invalid_copy, error);
    }
    fs::rename(staging_folder.path(), target, error);
    if (error) throw Failure{"Cannot finish installing browser tools"};
}

// The last failed installation. While the registry is unreachable, each attempt could take longer than users
// want to wait for an answer.
struct LastFailure {
    std::string failure;
    std::chrono::steady_clock::time_point at{};

    bool is_recent() const {
        return !failure.empty() && std::chrono::steady_clock::now() - at < std::chrono::minutes{10};
    }
};

}  // namespace

Tool ensure_browser_tool(const fs::path& folder, const std::stop_token& stop, bool is_needed) {
    const fs::path node = find_node_executable();
    static std::timed_mutex install_mutex;
    static LastFailure last;
    const auto install_lock = base::lock_unless_stopped(install_mutex, stop);
    if (!install_lock) throw Failure{"Run cancelled"};
    const fs::path target = folder / fmt::format("{}-{}", package, version);
    if (is_browser_tool_installed(target)) return {node, target / script};

    if (!is_needed && last.is_recent()) throw Failure{last.failure};
    last = {};
    base::or_fail("Cannot prepare browser tools", [&] { base::make_private_folder(folder); });
    try {
        install(node, folder, target, stop);
    } catch (const Failure& failure) {
        if (!stop.stop_requested()) last = {failure.what(), std::chrono::steady_clock::now()};
        throw;
    }
    return {node, target / script};
}

Json browser_tool_entry(const Tool& tool, int port, const std::vector<fs::path>& folders) {
    Json arguments{tool.script.string(),
                   "--browserUrl",
                   fmt::format("http://127.0.0.1:{}", port),
                   "--no-usage-statistics",
                   "--categoryPerformance=false",
                   "--categoryEmulation=false",
                   "--fileNavigations=false"};  // otherwise it could open any file of the user as a page
    std::vector<fs::path> allowed_folders{fs::temp_directory_path()};
    for (const fs::path& folder : folders)
        if (fs::is_directory(fs::symlink_status(folder))) allowed_folders.push_back(folder);
    for (const fs::path& folder : allowed_folders) {
        arguments.push_back("--workspace");
        arguments.push_back(base::valid_utf8(folder.string()));
    }
    return {
        {"command", tool.node.string()},
        {"args", std::move(arguments)},
        {"env",
         {{"CHROME_DEVTOOLS_MCP_NO_UPDATE_CHECKS", "1"}, {"CHROME_DEVTOOLS_MCP_NO_USAGE_STATISTICS", "1"}}}};
}

}  // namespace browser
