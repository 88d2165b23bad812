#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/background.h"
#include "store/profile.h"

namespace chat {

// With everything that belongs to them, their files in the profile folder too. One that can't go keeps no
// other: that is said in the end.
void delete_conversations(const store::Profile& profile, const std::vector<std::string>& ids);

// The same for the files of chats whose deletion was cut off by the end of the app.
base::Background::Work clear_away_left(const store::Profile& profile);

// Takes a run that has ended without an answer out of the lists.
void hide_run(store::Connection& db, std::string_view id);

}  // namespace chat
