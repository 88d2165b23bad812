#pragma once

#include <list>
#include <string>
#include <vector>

namespace base {

// Lists running work by name while the object exists, so that code that waits for its end can tell what it is
// waiting for.
class RunningTask {
  public:
    explicit RunningTask(std::string name);
    ~RunningTask();
    RunningTask(const RunningTask&) = delete;

    static std::vector<std::string> names();  // oldest first

  private:
    std::list<std::string>::iterator entry_;
};

}  // namespace base
