#pragma once

#include "promotion/media_store.h"
#include "store/records.h"

// The tools with which agents work on the pictures and videos of their projects.
namespace media_tools {

// One call by the agent of a run. What that run may touch is looked at anew each time: since the last call
// the person may have stopped it or closed a library.
struct Call {
    store::Connection& db;
    const std::filesystem::path& profile;
    const Json& run;  // the task's record
    const Json& arguments;

    std::string_view text(const char* name) const { return base::text(arguments, name); }

    std::string project() const;  // fails when the run doesn't serve the one that is named

    // A picture or video that the run may use, else the refusal.
    store::Record media(std::string_view id,
                        const char* refusal = "Source was not granted to this run") const;
    std::filesystem::path file_of(const Json& media) const;
};

}  // namespace media_tools
