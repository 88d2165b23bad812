#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "promotion/media_store.h"

// Who works with the copies of the library: posts, agents, and the page that shows them.
namespace promotion {

// The file of a copy; fails when there is no such copy, or it is not in the library.
std::filesystem::path path_of_copy(const store::Profile& profile, std::string_view id);

// Gives a post that nobody has approved yet these copies: `postId`, `taskId` of its run, `assetIds`. Gives
// the post.
Json attach_to_post(const store::Profile& profile, const Json& choice);

Json set_media_access(store::Connection& db, const std::string& project, bool is_enabled);

// What an agent may work from when it revises a copy: the copy, then what it was made from, then what that
// was made from. {name, path} of each.
Json collect_revision_sources(const store::Profile& profile, std::string_view copy, std::string_view agent);

}  // namespace promotion
