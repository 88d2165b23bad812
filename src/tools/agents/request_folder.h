#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "store/workspace.h"

// Each run whose agent gets these tools has a folder: the app writes into it what the tools answer from, and
// the agent's requests come back there.
namespace agent_tools {

// Where the folders of all runs lie.
std::filesystem::path request_folders(const std::filesystem::path& profile);

// Fails for an id that could lead elsewhere.
std::filesystem::path request_folder(const std::filesystem::path& profile, std::string_view task);

// A file of this name says that the run has read the person's mail, and its answer is private
// (store/private_answers.h). It outlives the app, as the requests do.
inline constexpr const char* private_mark = "private";

// Writes what the agent's tools know of its colleagues, plans, tasks and calendars at this moment. Gives the
// folder.
std::filesystem::path prepare_request_folder(store::Workspace& workspace,
                                             const std::filesystem::path& profile, const Json& task);

}  // namespace agent_tools
