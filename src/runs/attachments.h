#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "store/profile.h"

namespace runs {

using Paths = std::vector<std::filesystem::path>;

// Second part of prepare() for a request with files: stores them, then the task waits for approval. Call
// without the workspace lock. If it throws, the task is saved as failed. Returns a task without files
// unchanged.
Json prepare_attachments(const store::Profile& profile, Json task, const Paths& files);

// Move the files of a request to those of its conversation when it is approved, and back if it never starts.
// Before the approval they are kept apart, so that an agent doesn't find them with another message. Neither
// function saves the task.
void move_files_to_chat(const std::filesystem::path& profile, Json& task);
void move_files_from_chat(const std::filesystem::path& profile, Json& task);
Paths files_before_approval(const std::filesystem::path& profile, const Json& task);

// Stores files that don't belong to a single request, with their pictures in a folder named `owner`. Returns
// their entries. Call without the workspace lock.
Json store_files(const std::filesystem::path& profile, std::string_view owner, std::string_view conversation,
                 const Paths& files);

// Copies pictures and videos among the files to a project's media library, which agents use for promotion.
// `run` may always use them. Returns their records.
using AddToLibrary = std::vector<Json> (*)(const store::Profile& profile, const std::string& project,
                                           const std::string& run, const Paths& files);
void set_media_library(AddToLibrary add);  // call once, before the first request
Json add_to_library(const store::Profile& profile, const std::string& project, const std::string& run,
                    const Paths& files);  // returns their ids

}  // namespace runs
