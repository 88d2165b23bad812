#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"

// What an agent asks for with its tools is noted in its run's folder, one object a line. The app carries it
// out when the run has ended (agents/requests.h, vision/requests.h).
namespace agent_tools {

// So many of these are carried out for one run.
inline constexpr std::size_t most_todo_changes = 20;
inline constexpr std::size_t most_proposals = 3;  // of skills and for the project card
inline constexpr std::size_t most_schedules = 2;

void note_request(const std::filesystem::path& folder, const Json& request);

// A run can begin anew in the same folder: what it then asks for again counts once.
void note_new_attempt(const std::filesystem::path& folder);

// In their order; each has a text for what it asks, under that name. The agent may have written the file by
// itself, so nothing else in it is checked.
std::vector<Json> read_requests(const std::filesystem::path& folder, const char* name = "kind");

}  // namespace agent_tools
