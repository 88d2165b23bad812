#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "store/workspace.h"

namespace imports {

// Sessions of Codex and Claude Code in one folder that were run outside of Tavrel.
struct LocalWork {
    std::string folder;
    std::map<std::string, std::vector<std::filesystem::path>> logs;  // by source: "codex", "claude-code"
    std::int64_t last = 0;                                           // latest modification time of a log
    std::string name() const;                                        // of the folder
};

LocalWork load_local_work(const std::string& folder);  // fails if the folder no longer has sessions

Json list_local_work(store::Workspace& workspace);

// Returns the id of the project with that folder, which is created if missing, and whether it is new.
std::pair<std::string, bool> find_or_create_project(store::Workspace& workspace, const LocalWork& work,
                                                    const std::string& name);

}  // namespace imports
