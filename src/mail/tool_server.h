#pragma once

#include <filesystem>
#include <string_view>

namespace mail {

// Runs the tool server through which an agent reads one mailbox of the workspace and saves drafts in it.
// Creates the file `marker` as soon as the agent reads anything.
void run_tool_server(const std::filesystem::path& workspace, std::string_view channel,
                     const std::filesystem::path& marker = {});

}  // namespace mail
