#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

#include "tools/source/project.h"

namespace source {

// Visits the files below an open folder of the project, in the order of the file system, until `visit`
// returns false. Omits what agents never see: links, credentials, files that the user hides, dependencies,
// build results and unreadable files.
void walk(const Project& project, const OpenEntry& start,
          const std::function<bool(const std::string& path, const struct stat& status)>& visit);

struct File {
    std::string path;  // relative to the folder where the walk began
    std::uint64_t bytes;
    std::int64_t changed;
};
// Returns only files that open_entry() accepts.
std::vector<File> collect_files(const Project& project, const OpenEntry& start, std::size_t max_files);

// Opens several files below one folder. Keeps the last parent folder open, because the next file is usually
// in it, too.
class TreeReader {
  public:
    explicit TreeReader(int top) : top_(top) {}
    OpenEntry open(const std::string& path);

  private:
    int top_;
    std::string parent_;
    base::Descriptor folder_;
};

}  // namespace source
