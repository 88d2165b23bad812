#include "providers/agent_process.h"

#include <algorithm>
#include <mutex>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "providers/agent_programs.h"

namespace providers {

namespace {

constexpr const char* removed_variables[] = {"OPENAI_API_KEY",
                                             "ANTHROPIC_API_KEY",
                                             "CODEX_ACCESS_TOKEN",
                                             "CLAUDE_CODE_OAUTH_TOKEN",
                                             "ANTHROPIC_AUTH_TOKEN",
                                             "CLAUDE_CODE_SESSION_ACCESS_TOKEN",
                                             "OPENAI_BASE_URL",
                                             "ANTHROPIC_BASE_URL",
                                             "OPENAI_ORG_ID",
                                             "OPENAI_PROJECT_ID",
                                             "ANTHROPIC_MODEL",
                                             "ANTHROPIC_DEFAULT_OPUS_MODEL",
                                             "ANTHROPIC_DEFAULT_SONNET_MODEL",
                                             "ANTHROPIC_DEFAULT_HAIKU_MODEL",
                                             "GEMINI_API_KEY",
                                             "GOOGLE_API_KEY",
                                             "GOOGLE_GENAI_USE_VERTEXAI",
                                             "GOOGLE_CLOUD_PROJECT"};

// Environment variables for all agents. Some keep Python from leaving cache files in the user's projects.
const platform::Environment common_variables = {{"PYTHONUTF8", "1"},
                                                {"PYTHONIOENCODING", "utf-8"},
                                                {"AGY_CLI_DISABLE_AUTO_UPDATE", "true"},
                                                {"PYTEST_ADDOPTS", "-p no:cacheprovider"},
                                                {"PYTHONDONTWRITEBYTECODE", "1"}};

bool uses_separate_home(const Json& account) {
    return !base::text_equals(account, "profile", "default");
}

// Adds the program's folder to the search path. The program's helpers, and the interpreter of a script, are
// often there.
void add_program_folder_to_path(platform::Environment& environment, const std::filesystem::path& program) {
    std::string& folders = environment["PATH"];
    const std::string own = program.parent_path().string();
    const auto known = base::split(folders, ':');
    if (std::find(known.begin(), known.end(), own) == known.end())
        folders += (folders.empty() ? "" : ":") + own;
}

// Returns the output of `--help`, nullopt if it takes too long, as on a busy machine.
std::optional<std::string> read_help(const std::filesystem::path& program) {
    try {
        auto help = platform::run_program(
            {.arguments = {program.string(), "--help"}, .environment = agent_environment(program)}, {},
            {.timeout = std::chrono::seconds{10}});
        if (help.end_reason != platform::Outcome::exited) return std::nullopt;
        return std::move(help.output);
    } catch (const Failure&) {
        return "";  // the actual start will report the reason
    }
}

}  // namespace

std::filesystem::path agent_home(const std::filesystem::path& profile_folder, const Json& account) {
    if (!uses_separate_home(account)) return agent_program_of(account).home.folder();
    const auto id = base::optional_text(account, "id");
    if (!id) throw Failure{"Missing account id"};
    if (!base::is_plain_id(*id)) throw Failure{"Invalid account id"};
    return profile_folder / "profiles" / *id;
}

platform::Program prepare_agent(const std::filesystem::path& profile_folder, const Json& account) {
    const auto path = find_program_of(account);
    platform::Environment environment = agent_environment(path);
    for (const char* const name : removed_variables)
        environment.erase(name);
    if (uses_separate_home(account)) {
        const auto home = agent_home(profile_folder, account);
        base::or_fail("Cannot create isolated CLI profile", [&] { base::make_private_folder(home); });
        environment[agent_program_of(account).home.variable] = home.string();
    }
    return {.arguments = {path.string()}, .environment = std::move(environment)};
}

platform::Program prepare_program(store::Profile& profile, const Json& account) {
    const AgentProgram& program = agent_program_of(account);
    return program.prepare ? program.prepare(profile, account) : prepare_agent(profile.folder, account);
}

platform::Environment agent_environment(const std::filesystem::path& program) {
    platform::Environment environment = platform::user_environment();
    for (const auto& [name, value] : common_variables)
        environment[name] = value;
    environment["PATH"] = platform::search_path_with_node();
    add_program_folder_to_path(environment, program);
    return environment;
}

std::filesystem::path metadata_folder(const std::filesystem::path& profile_folder) {
    const auto folder = profile_folder / "metadata-runs";
    base::or_fail("Cannot create metadata workspace", [&] { base::make_private_folder(folder); });
    return folder;
}

bool supports_option(const std::filesystem::path& program, std::string_view option) {
    // The key includes the modification time, because programs are updated in place while the app runs.
    std::error_code error;
    std::pair version{program, std::filesystem::last_write_time(program, error)};
    static std::mutex mutex;
    static std::map<decltype(version), std::string> known;
    std::unique_lock lock{mutex};
    auto found = known.find(version);
    if (found == known.end()) {
        lock.unlock();
        auto help = read_help(program);
        if (!help) return false;
        lock.lock();
        found = known.emplace(version, std::move(*help)).first;
    }
    return found->second.find(option) != std::string::npos;
}

}  // namespace providers
