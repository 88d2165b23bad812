#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "store/workspace.h"

// Folder of a run whose agent has these tools. The app writes the data for the tools' answers into it, and
// the agent's requests are recorded there.
namespace agent_tools {

// Returns the parent of all these folders.
std::filesystem::path request_folders(const std::filesystem::path& profile);

// Returns the run's folder. Fails if the task's id is not a valid folder name.
std::filesystem::path request_folder(const std::filesystem::path& profile, std::string_view task);

// Marker file of a run that has read the user's mail, so that its answer is private
// (store/private_answers.h). Like the requests, it survives the end of the app.
inline constexpr const char* private_marker = "private";

// Writes the current colleagues, plans, tasks and calendars for the agent's tools. Returns the folder.
std::filesystem::path prepare_request_folder(store::Workspace& workspace,
                                             const std::filesystem::path& profile, const Json& task);

}  // namespace agent_tools
