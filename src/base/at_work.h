#pragma once

#include <list>
#include <string>
#include <vector>

namespace base {

// What goes on right now, by name: whoever waits for the end of all of it can say what it waits for.
class AtWork {
  public:
    explicit AtWork(std::string name);
    ~AtWork();
    AtWork(const AtWork&) = delete;

    static std::vector<std::string> names();  // the oldest first

  private:
    std::list<std::string>::iterator entry_;
};

}  // namespace base
