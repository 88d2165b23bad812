#pragma once

#include "promotion/media_store.h"
#include "store/records.h"

// Tools with which agents work on the pictures and videos of their projects.
namespace media_tools {

// A tool call by the agent of a run. Permissions are checked anew each time, because the user may have
// stopped the run or closed a library since the last call.
struct Call {
    store::Connection& db;
    const std::filesystem::path& profile;
    const Json& run;  // the task's record
    const Json& arguments;

    std::string_view text(const char* name) const { return base::text(arguments, name); }

    std::string project() const;  // `projectId` of the arguments; fails if the run may not use it

    // Returns a picture or video that the run may use. Fails with `error_message` for any other.
    store::Record media(std::string_view id,
                        const char* error_message = "Source was not granted to this run") const;
    std::filesystem::path file_of(const Json& media) const;
};

}  // namespace media_tools
