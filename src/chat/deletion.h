#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/background.h"
#include "store/profile.h"

namespace chat {

// Deletes conversations with everything that belongs to them, including their files in the profile folder. If
// one can't be deleted, the others still are, and the failure is thrown at the end.
void delete_conversations(const store::Profile& profile, const std::vector<std::string>& ids);

// Returns a job that deletes files of deleted chats that were left over when the app ended.
base::Background::Work delete_leftover_files(const store::Profile& profile);

// Removes a stopped or failed run from the lists.
void hide_run(store::Connection& db, std::string_view id);

}  // namespace chat
