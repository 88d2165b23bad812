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
constexpr std::string_view mark = "-tavrel-environment-";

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
void keep_living_ssh_agent(Environment& told) {
    if (is_listening(told["SSH_AUTH_SOCK"])) return;
    for (const char* const name : {"SSH_AUTH_SOCK", "SSH_AGENT_PID"}) {
        told.erase(name);
        if (auto own = environment(name)) told.emplace(name, std::move(*own));
    }
}

using Clock = std::chrono::steady_clock;

struct Asked {
    std::filesystem::path shell;
    std::shared_future<std::optional<Environment>> answer;
    Clock::time_point awaited_until;
};
Asked& asked() {
    static Asked one;
    return one;
}

// Waits for the shell's answer until `time`. Returns null if there is none by then.
const std::optional<Environment>* answer_by(Clock::time_point time) {
    const auto& answer = asked().answer;
    const bool is_there = answer.valid() && answer.wait_until(time) == std::future_status::ready;
    return is_there ? &answer.get() : nullptr;
}

}  // namespace

std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds time) {
    Environment given = own_environment();
    given["TERM"] = "dumb";  // keeps start-up files from drawing, asking or starting other programs
    const std::string command =
        "printf %s " + std::string{mark} + "; /usr/bin/env -0; printf %s " + std::string{mark};
    try {
        // Interactive (-i), because version managers are often set up for interactive shells only.
        const Outcome outcome =
            run_program({.arguments = {shell.string(), "-l", "-i", "-c", command}, .environment = given}, {},
                        {.time = time});
        const std::size_t begin = outcome.output.find(mark);
        const std::size_t end = outcome.output.rfind(mark);
        if (outcome.ending != Outcome::ended || begin == end) return std::nullopt;
        Environment told = read_variables(
            std::string_view{outcome.output}.substr(begin + mark.size(), end - begin - mark.size()));
        if (!told.contains("PATH")) return std::nullopt;
        keep_living_ssh_agent(told);
        return told;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void ask_login_shell(std::chrono::milliseconds patience) {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) return;  // started in a terminal, which has set up the environment already
    const std::filesystem::path shell = login_shell();
    if (!shell.is_absolute()) return;
    std::promise<std::optional<Environment>> promise;
    asked() = {shell, promise.get_future().share(), Clock::now() + patience};
    std::thread{[shell, promise = std::move(promise)]() mutable {
        promise.set_value(environment_of_shell(shell));
    }}.detach();
}

Environment persons_environment() {
    const auto* const told = answer_by(asked().awaited_until);
    return told && *told ? **told : own_environment();
}

std::optional<std::string> persons_variable(const std::string& name) {
    const auto* const told = answer_by({});
    if (!told || !*told) return environment(name.c_str());
    const auto found = (*told)->find(name);
    if (found == (*told)->end() || found->second.empty()) return std::nullopt;
    return found->second;
}

std::optional<std::string> silent_shell() {
    const auto* const told = answer_by({});
    if (!told || *told) return std::nullopt;
    return asked().shell.filename().string();
}

}  // namespace platform
