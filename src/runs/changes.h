#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "providers/run.h"

namespace runs {

// Notes on the task what the run changed in its folder. When it did and has an answer, the task's own test
// command runs, whose outcome is noted too.
void note_changes(providers::Run& run, bool has_answer);

// Runs the command in that folder. Gives {command, ok, output} and, once it could be started, its exit `code`
// and how many `seconds` it took. Never fails.
Json check(const std::string& command, const std::filesystem::path& folder, std::stop_token stop);

}  // namespace runs
