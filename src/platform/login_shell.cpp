#include "platform/login_shell.h"

#include <future>
#include <pwd.h>
#include <thread>
#include <unistd.h>

#include "base/text.h"
#include "platform/folders.h"
#include "platform/servers.h"

namespace platform {

namespace {

// Printed before and after the variables, since start-up files of the shell may print other text.
constexpr std::string_view delimiter = "-tavrel-environment-";

std::filesystem::path login_shell() {
    if (const auto named = environment("SHELL")) return *named;
    passwd entry{};
    passwd* found = nullptr;
    char buffer[4096];
    if (::getpwuid_r(::getuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found) return {};
    return found->pw_shell;
}

Environment read_variables(std::string_view text) {
    Environment all;
    for (const std::string_view line : base::split(text, '\0')) {
        const auto equals = line.find('=');
        if (equals != std::string_view::npos && equals > 0)
            all.emplace(line.substr(0, equals), line.substr(equals + 1));
    }
    // These variables describe the queried shell itself.
    for (const char* const name : {"TERM", "SHLVL", "PWD", "OLDPWD", "_"})
        all.erase(name);
    return all;
}

// Replaces the variables of an ssh-agent that no longer runs by the app's own. Start-up files often start an
// agent, which then ends with the queried shell.
void replace_stale_ssh_agent(Environment& shell_environment) {
    if (is_listening(shell_environment["SSH_AUTH_SOCK"])) return;
    for (const char* const name : {"SSH_AUTH_SOCK", "SSH_AGENT_PID"}) {
        shell_environment.erase(name);
        if (auto own = environment(name)) shell_environment.emplace(name, std::move(*own));
    }
}

using Clock = std::chrono::steady_clock;

struct ShellQuery {
    std::filesystem::path shell;
    std::shared_future<std::optional<Environment>> answer;
    Clock::time_point deadline;
};
ShellQuery& shell_query() {
    static ShellQuery one;
    return one;
}

// Waits for the shell's answer until `deadline`. Returns null if there is none by then.
const std::optional<Environment>* wait_for_answer(Clock::time_point deadline) {
    const auto& answer = shell_query().answer;
    const bool is_there = answer.valid() && answer.wait_until(deadline) == std::future_status::ready;
    return is_there ? &answer.get() : nullptr;
}

}  // namespace

std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds timeout) {
    Environment given = app_environment();
    given["TERM"] = "dumb";  // keeps start-up files from drawing, asking or starting other programs
    const std::string command =
        "printf %s " + std::string{delimiter} + "; /usr/bin/env -0; printf %s " + std::string{delimiter};
    try {
        // Interactive (-i), because version managers are often set up for interactive shells only.
        const Outcome outcome =
            run_program({.arguments = {shell.string(), "-l", "-i", "-c", command}, .environment = given}, {},
                        {.timeout = timeout});
        const std::size_t begin = outcome.output.find(delimiter);
        const std::size_t end = outcome.output.rfind(delimiter);
        if (outcome.end_reason != Outcome::exited || begin == end) return std::nullopt;
        Environment shell_environment = read_variables(std::string_view{outcome.output}.substr(
            begin + delimiter.size(), end - begin - delimiter.size()));
        if (!shell_environment.contains("PATH")) return std::nullopt;
        replace_stale_ssh_agent(shell_environment);
        return shell_environment;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void query_login_shell(std::chrono::milliseconds max_wait) {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) return;  // started in a terminal, which has set up the environment already
    const std::filesystem::path shell = login_shell();
    if (!shell.is_absolute()) return;
    std::promise<std::optional<Environment>> promise;
    shell_query() = {shell, promise.get_future().share(), Clock::now() + max_wait};
    std::thread{[shell, promise = std::move(promise)]() mutable {
        promise.set_value(environment_of_shell(shell));
    }}.detach();
}

Environment user_environment() {
    const auto* const shell_environment = wait_for_answer(shell_query().deadline);
    return shell_environment && *shell_environment ? **shell_environment : app_environment();
}

std::optional<std::string> user_environment_variable(const std::string& name) {
    const auto* const shell_environment = wait_for_answer({});
    if (!shell_environment || !*shell_environment) return environment(name.c_str());
    const auto found = (*shell_environment)->find(name);
    if (found == (*shell_environment)->end() || found->second.empty()) return std::nullopt;
    return found->second;
}

std::optional<std::string> failed_shell() {
    const auto* const shell_environment = wait_for_answer({});
    if (!shell_environment || *shell_environment) return std::nullopt;
    return shell_query().shell.filename().string();
}

}  // namespace platform
