#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

#include "base/files.h"
#include "tools/source/deny_rules.h"
#include "tools/source/sensitive.h"

// Read access of agents to the folders that the user has opened to them. Failures are messages for the agent.
namespace source {

struct SharedFolders {
    // `separated_names` is separated by "|". Without a target, or with "-", agents can't copy anything.
    SharedFolders(std::filesystem::path folder, std::string_view separated_names,
                  std::string_view target = {});

    std::filesystem::path base;
    std::vector<std::string> names;
    std::filesystem::path copy_target;
    std::filesystem::path original = {};  // the user's folder if this one is a copy for a run
    // The user's folder of Claude Code, if they have moved it. The environment variables of a tool
    // server contain the folder of the agent's account instead.
    std::filesystem::path claude_home = {};
};

// A file or folder that agents may read, held open.
struct OpenEntry {
    base::Descriptor file;
    struct stat status {};
    std::filesystem::path path = {};  // relative to the project, without links
};
OpenEntry open_entry(int folder, const char* name);  // follows no link

// Returns the file's text. Fails if it is not a text or has more than `max_bytes`.
std::string read_text(const OpenEntry& entry, std::size_t max_bytes);

class Project {
  public:
    Project(const SharedFolders& shared, std::string_view name);

    // Resolves links that stay inside the project, then opens the resulting path without following any.
    OpenEntry open(std::string_view path) const;

    // Whether the user hides the file from agents. `path` is relative to the project.
    bool is_denied(const std::filesystem::path& path) const { return denied_files_.has(path); }

    const std::filesystem::path& path() const { return path_; }
    int folder() const { return folder_.get(); }

  private:
    std::filesystem::path path_;
    base::Descriptor folder_;
    DeniedFiles denied_files_;
};

}  // namespace source
