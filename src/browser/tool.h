#pragma once

#include <filesystem>
#include <stop_token>

#include "base/json.h"

namespace browser {

// The official tool through which agents use a browser, in a fixed version. It runs on the user's Node.js.
struct Tool {
    std::filesystem::path node;
    std::filesystem::path script;
};

// Returns the tool in the folder, after installing it if necessary. Concurrent callers wait for the same
// installation. Fails with a message that tells the user what to do. For 10 minutes after a failure, only
// callers with `is_needed` try again.
Tool ensure_browser_tool(const std::filesystem::path& folder, const std::stop_token& stop = {},
                         bool is_needed = true);

// Returns the configuration with which an agent's program starts the tool for the browser behind that port.
// The tool may read and write files in the temporary folder and in `folders`.
Json browser_tool_entry(const Tool& tool, int port, const std::vector<std::filesystem::path>& folders);

}  // namespace browser
