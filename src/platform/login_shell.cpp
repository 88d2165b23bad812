#include "platform/login_shell.h"

#include <future>
#include <pwd.h>
#include <thread>
#include <unistd.h>

#include "base/text.h"
#include "platform/folders.h"

namespace platform {

namespace {

// Start-up files print what they like before and after.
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
    // They belong to the shell that was asked.
    for (const char* const name : {"TERM", "SHLVL", "PWD", "OLDPWD", "_"})
        all.erase(name);
    return all;
}

std::shared_future<std::optional<Environment>>& answer() {
    static std::shared_future<std::optional<Environment>> told;
    return told;
}

}  // namespace

std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds time) {
    Environment given = own_environment();
    given["TERM"] = "dumb";  // so that no start-up file draws, asks or starts something else
    const std::string command =
        "printf %s " + std::string{mark} + "; /usr/bin/env -0; printf %s " + std::string{mark};
    try {
        // Version managers are often set up for interactive shells only.
        const Outcome outcome =
            run_program({.arguments = {shell.string(), "-l", "-i", "-c", command}, .environment = given}, {},
                        {.time = time});
        const std::size_t begin = outcome.output.find(mark);
        const std::size_t end = outcome.output.rfind(mark);
        if (outcome.ending != Outcome::ended || begin == end) return std::nullopt;
        Environment told = read_variables(
            std::string_view{outcome.output}.substr(begin + mark.size(), end - begin - mark.size()));
        if (!told.contains("PATH")) return std::nullopt;
        return told;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void ask_login_shell() {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) return;  // whoever starts it in a terminal has all that already
    const std::filesystem::path shell = login_shell();
    if (!shell.is_absolute()) return;
    std::promise<std::optional<Environment>> promise;
    answer() = promise.get_future().share();
    std::thread{[shell, promise = std::move(promise)]() mutable {
        promise.set_value(environment_of_shell(shell));
    }}.detach();
}

Environment persons_environment() {
    const auto told = answer();
    if (told.valid() && told.get()) return *told.get();
    return own_environment();
}

std::optional<std::string> persons_variable(const std::string& name) {
    const auto told = answer();
    const bool is_there = told.valid() && told.wait_for(std::chrono::seconds{0}) == std::future_status::ready;
    if (!is_there || !told.get()) return environment(name.c_str());
    const auto found = told.get()->find(name);
    if (found == told.get()->end() || found->second.empty()) return std::nullopt;
    return found->second;
}

}  // namespace platform
