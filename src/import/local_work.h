#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "store/workspace.h"

namespace imports {

// What Codex and Claude Code have done outside of Tavrel in one folder.
struct LocalWork {
    std::string folder;
    std::map<std::string, std::vector<std::filesystem::path>> logs;  // by source: "codex", "claude-code"
    std::int64_t last = 0;                                           // when one of them was written
    std::string name() const;                                        // the folder's own
};

LocalWork local_work_in(const std::string& folder);  // fails when it has no sessions any more

Json list_local_work(store::Workspace& workspace);

// The project that works in that folder, else a new one, and whether it is new.
std::pair<std::string, bool> project_for(store::Workspace& workspace, const LocalWork& work,
                                         const std::string& name);

}  // namespace imports
