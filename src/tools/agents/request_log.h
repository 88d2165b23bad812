#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"

// Log of the requests that an agent makes with its tools: a file in the run's folder with one JSON object per
// line. The app carries them out after the run (agents/requests.h, vision/requests.h).
namespace agent_tools {

// Maximum numbers of requests that are carried out for one run.
inline constexpr std::size_t max_todo_changes = 20;
inline constexpr std::size_t max_proposals = 3;  // skills and project card updates together
inline constexpr std::size_t max_schedules = 2;

void log_request(const std::filesystem::path& folder, const Json& request);

// Marks the start of a new attempt of the run in the same folder. Requests that it repeats count once.
void log_new_attempt(const std::filesystem::path& folder);

// Returns the requests that have a text member called `name`, in order. Nothing else in them is validated,
// although the agent may have written the file itself.
std::vector<Json> read_requests(const std::filesystem::path& folder, const char* name = "kind");

}  // namespace agent_tools
