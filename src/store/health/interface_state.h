#pragma once

#include <filesystem>
#include <memory>

#include "store/state.h"

// The front end's own state on this machine (store/state.h) beside a workspace that may be in a better
// condition.
namespace health {

inline constexpr const char* state_file = "quarn-v1.sqlite3";

// It is sealed with the same key as the workspace. When that was lost and a copy from elsewhere is about to
// take the workspace's place, the state is set aside too: it could neither be read nor changed.
void set_aside_lost_state(const std::filesystem::path& profile);

// Whether it is damaged or not there, so that it is worth waiting for the workspace, which knows most of it.
bool begins_anew(const std::filesystem::path& profile);

// Sets a damaged one aside. The new one gets what can still be read, and for the rest what the workspace has
// kept for its copies, if that is open.
std::unique_ptr<store::LocalState> new_state(const std::filesystem::path& profile,
                                             store::Connection* workspace);

}  // namespace health
