#pragma once

#include <map>
#include <string>

#include "accounts/run_figures.h"

namespace phone {

// What an agent did last, whose `kind` tells the page how to word it; null while it did nothing.
Json last_step(const Json& steps);

// What lists say of a run.
struct ShownRun {
    Json id;
    Json conversation;
    std::string name;
    std::string answer;  // the beginning of what came out, in one line
    Json step;           // last_step()
    Json image;          // the address of a picture that it made, or null
    Json approval;       // run_to_approve(), while it waits
};

// The runs that were shown last. Each is opened once for every time it was written.
class ShownRuns {
  public:
    using Run = std::shared_ptr<const accounts::RunFigures>;

    // Locks the workspace for as long as it takes to read the one record. The run may be gone, or damaged:
    // then it says nothing.
    const ShownRun& open(store::Workspace& workspace, const Run& run);
    void forget_others();  // that were not opened since the last call

  private:
    struct Opened {
        Run run;
        ShownRun shown;
        bool is_used = false;
    };
    std::map<std::int64_t, Opened> opened_;
};

}  // namespace phone
