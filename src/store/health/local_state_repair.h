#pragma once

#include <filesystem>
#include <memory>

#include "store/local_state.h"

// Repairs the front end's local state (store/local_state.h), with the help of the workspace if that is
// intact.
namespace health {

inline constexpr const char* state_file = "quarn-v1.sqlite3";

// Moves the state aside if its key is lost and a copy from elsewhere is about to replace the workspace. The
// state is sealed with the same key, so it could neither be read nor changed.
void move_undecryptable_state(const std::filesystem::path& profile);

// Whether the state is missing or damaged. Then it is worth waiting for the workspace, which has most of it.
bool needs_new_state(const std::filesystem::path& profile);

// Moves a damaged state aside and creates a new one from the values that can still be read. The others come
// from the workspace's own copy, if that is open.
std::unique_ptr<store::LocalState> rebuild_state(const std::filesystem::path& profile,
                                                 store::Connection* workspace);

}  // namespace health
