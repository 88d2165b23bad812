#include "providers/check_command.h"

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/login_shell.h"

namespace providers {

namespace {

using platform::Outcome;

constexpr std::size_t max_output_bytes = 64 * 1024;
constexpr std::size_t shown_characters = 6000;

std::string output_of(const Outcome& outcome) {
    if (outcome.end_reason == Outcome::stopped) return "The check was stopped.";
    if (outcome.end_reason == Outcome::timed_out) return "The check did not finish within 10 minutes.";
    const std::string all = base::valid_utf8(outcome.output) + base::valid_utf8(outcome.errors);
    return std::string{base::last_characters(all, shown_characters)};
}

}  // namespace

platform::Outcome run_unconfined(const platform::Program& program, const platform::Limits& limits) {
    platform::Program check = program;
    check.environment = platform::user_environment();
    (*check.environment)["PATH"] = platform::search_path_with_node();
    return base::or_fail("The check could not start.",
                         [&] { return platform::run_program(check, {}, limits); });
}

Json run_check(const Check& check) {
    const auto start = std::chrono::steady_clock::now();
    Json result{{"command", check.command}, {"ok", false}};
    try {
        const Outcome outcome =
            check.run({.arguments = {"/bin/sh", "-c", check.command}, .folder = check.folder},
                      {.timeout = check.timeout,
                       .output = max_output_bytes,
                       .keep = platform::Limits::end,
                       .stop = check.stop});
        const bool ended = outcome.end_reason == Outcome::exited;
        result["ok"] = ended && outcome.status == 0;
        result["code"] = ended ? Json(outcome.status) : Json{};
        result["output"] = output_of(outcome);
        const auto time = std::chrono::steady_clock::now() - start;
        result["seconds"] = std::chrono::floor<std::chrono::seconds>(time).count();
    } catch (const Failure& failure) {
        result["output"] = failure.what();
    }
    return result;
}

}  // namespace providers
