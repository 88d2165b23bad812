#pragma once

#include <map>
#include <string>

#include "accounts/run_figures.h"

namespace phone {

// Returns the last step, null if there is none. Its `kind` tells the page how to word it.
Json last_step(const Json& steps);

// Data of a run for lists.
struct ShownRun {
    Json id;
    Json conversation;
    std::string name;
    std::string answer;  // its beginning, in one line
    Json step;           // last_step()
    Json image;          // link to a generated picture, or null
    Json approval;       // run_to_approve() while it waits, otherwise null
};

// Cache of the runs that were shown last. Each is read again only after it was written.
class RunCache {
  public:
    using Run = std::shared_ptr<const accounts::RunFigures>;

    // Returns the run, without data if its record is gone or damaged. Locks the workspace only while reading.
    const ShownRun& get(store::Workspace& workspace, const Run& run);
    void evict_unused();  // drops those not opened since the last call

  private:
    struct Entry {
        Run run;
        ShownRun shown;
        bool is_used = false;
    };
    std::map<std::int64_t, Entry> entries_;
};

}  // namespace phone
