#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

#include "tools/source/project.h"

namespace source {

// Goes through the files below an open folder of the project, in the order in which the file system lists
// them, until `visit` says no. Leaves out what agents never see: links, credentials, what the person
// withholds, dependencies, build results and what may not be read.
void walk(const Project& project, const Opening& start,
          const std::function<bool(const std::string& path, const struct stat& status)>& visit);

struct File {
    std::string path;  // below the folder where the walk began
    std::uint64_t bytes;
    std::int64_t changed;
};
// Only what open_entry() would open.
std::vector<File> collect_files(const Project& project, const Opening& start, std::size_t most);

// Opens files of one tree one after the other, most of them beside the last.
class TreeReader {
  public:
    explicit TreeReader(int top) : top_(top) {}
    Opening open(const std::string& path);

  private:
    int top_;
    std::string parent_;
    base::Descriptor folder_;
};

}  // namespace source
