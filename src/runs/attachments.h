#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "store/profile.h"

namespace runs {

using Paths = std::vector<std::filesystem::path>;

// The second half of prepare() for a request with files: stores them and lets the task wait for approval.
// Must be called without the workspace's lock. When it fails, so has the task. A request without files comes
// back as it is.
Json prepare_attachments(const store::Profile& profile, Json task, const Paths& files);

// Until a request is approved, its files lie apart from those of its conversation: an agent would find them
// with another message. They come there with the approval, and leave when the request never begins after all.
// Neither stores the task.
void hand_over_files(const std::filesystem::path& profile, Json& task);
void take_back_files(const std::filesystem::path& profile, Json& task);
Paths files_apart(const std::filesystem::path& profile, const Json& task);

// Stores files that go along with other work than one request, under a name of their own; gives their
// entries. Without the lock, too.
Json store_files(const std::filesystem::path& profile, std::string_view owner, std::string_view conversation,
                 const Paths& files);

// Copies the pictures and videos among the files into a project's media library, from which agents that do
// promotion work. `run` may always use them. Gives their records.
using AddToLibrary = std::vector<Json> (*)(const store::Profile& profile, const std::string& project,
                                           const std::string& run, const Paths& files);
void set_media_library(AddToLibrary add);  // handed over once, before the first request
Json add_to_library(const store::Profile& profile, const std::string& project, const std::string& run,
                    const Paths& files);  // gives their ids

}  // namespace runs
