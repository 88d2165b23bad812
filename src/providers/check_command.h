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

// The command that tells whether a finished task works, for example "npm test".
struct Check {
    std::string command;
    std::filesystem::path folder;
    std::stop_token stop;
    std::chrono::seconds time{601};
    // How the program is run: confined, for tasks that may only touch their folder. The sentence with which
    // it refuses is the check's result.
    std::function<platform::Outcome(const platform::Program&, const platform::Limits&)> run = run_unconfined;
};

// Never fails: {command, ok, code, output, seconds}, without `code` and `seconds` when it could not start.
Json run_check(const Check& check);

}  // namespace providers
