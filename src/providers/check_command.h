#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// The command that tells whether a finished task works, for example "npm test".
struct Check {
    std::string command;
    std::filesystem::path folder;
    // Confines the program for tasks that may only touch their folder. What it refuses is the check's result;
    // nothing then runs.
    std::function<platform::Program(platform::Program)> confine;
    std::stop_token stop;
    std::chrono::seconds time{601};
};

// Never fails: {command, ok, code, output, seconds}, without `code` and `seconds` when it could not start.
Json run_check(const Check& check);

}  // namespace providers
