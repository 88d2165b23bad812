#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "platform/child.h"

namespace providers {

platform::Outcome run_unconfined(const platform::Program& program, const platform::Limits& limits);

// Command that tells whether a finished task works, for example "npm test".
struct Check {
    std::string command;
    std::filesystem::path folder;
    std::stop_token stop;
    std::chrono::seconds timeout{601};
    // Runs the program. The default doesn't confine it, which is only right for agents with full access. If
    // it fails, its error message becomes the output of the check.
    std::function<platform::Outcome(const platform::Program&, const platform::Limits&)> run = run_unconfined;
};

// Returns {command, ok, code, output, seconds}, without `code` and `seconds` if the command could not start.
// Never fails.
Json run_check(const Check& check);

}  // namespace providers
