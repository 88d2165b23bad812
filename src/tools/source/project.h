#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

#include "base/files.h"
#include "tools/source/forbidden.h"
#include "tools/source/sensitive.h"

// What agents may read of the folders that the user opened to them. Every refusal is a sentence for the
// agent.
namespace source {

struct OpenedFolders {
    // Names are separated by "|"; without a target, or with "-", agents may copy nothing.
    OpenedFolders(std::filesystem::path folder, std::string_view separated_names,
                  std::string_view target = {});

    std::filesystem::path base;
    std::vector<std::string> names;
    std::filesystem::path copy_target;
    std::filesystem::path original = {};  // of a folder that is a copy for one run
    // The person's, where they have moved it. A tool server's own variables name that of the agent's account.
    std::filesystem::path claude_home = {};
};

// A file or folder that may be read, held open.
struct Opening {
    base::Descriptor file;
    struct stat status {};
    std::filesystem::path path = {};  // below its project, without links
};
Opening open_entry(int folder, const char* name);  // follows no link

// Fails for what is no text or has more than `most` bytes.
std::string read_text(const Opening& opening, std::size_t most);

class Project {
  public:
    Project(const OpenedFolders& opened, std::string_view name);

    // Links are followed as long as they stay inside; then the place is reached again without any.
    Opening open(std::string_view path) const;

    // Files that the person withholds from agents; `path` is below the project.
    bool withholds(const std::filesystem::path& path) const { return forbidden_.has(path); }

    const std::filesystem::path& path() const { return path_; }
    int folder() const { return folder_.get(); }

  private:
    std::filesystem::path path_;
    base::Descriptor folder_;
    Forbidden forbidden_;
};

}  // namespace source
