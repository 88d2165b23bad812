#pragma once

#include <filesystem>
#include <stop_token>

#include "base/json.h"

namespace browser {

// The official tool by which agents use a browser, in the one release that was chosen here. It runs on the
// person's Node.js.
struct Tool {
    std::filesystem::path node;
    std::filesystem::path script;
};

// Finds it in the folder, or fetches it. Whoever else wants it meanwhile waits for the outcome. Fails with
// what the person can do; soon after a failure only who needs it tries again.
Tool ensure_browser_tool(const std::filesystem::path& folder, const std::stop_token& stop = {},
                         bool is_needed = true);

// How an agent's program starts it for the browser behind that port. It may read and write files in the
// temporary folder and in those that are given.
Json browser_tool_entry(const Tool& tool, int port, const std::vector<std::filesystem::path>& folders);

}  // namespace browser
