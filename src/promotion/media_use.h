#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "promotion/media_store.h"

// Use of the library's copies by posts, agents and the page.
namespace promotion {

// Returns the file of a copy. Fails if there is no such copy or its file is not in the library.
std::filesystem::path library_copy_path(const store::Profile& profile, std::string_view id);

// Replaces the media of an unapproved post and returns the post. `choice` has `postId`, `taskId` (the run
// that wrote the post) and `assetIds`.
Json attach_to_post(const store::Profile& profile, const Json& choice);

Json set_media_access(store::Connection& db, const std::string& project, bool is_enabled);

// Returns {name, path} of what an agent may use to revise a copy: the copy, its sources, theirs and so on.
Json collect_revision_sources(const store::Profile& profile, std::string_view copy, std::string_view agent);

}  // namespace promotion
