#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "restore_points/restore_points.h"

// What a run hands on when another account or a later run goes on with its work.
namespace runs {

// What it changed in its folder or its copy of it so far; nothing when that cannot be told. Reads many files:
// never while the workspace is locked.
std::vector<restore_points::Change> changed_files(const std::filesystem::path& profile, const Json& task);

// Tells another account, which goes on because this one can't, what is done, what is left and what was
// changed.
std::string handoff_text(const Json& task, const std::vector<restore_points::Change>& changed);

// The same for going on after any other end.
std::string progress_text(const Json& task, const std::vector<restore_points::Change>& changed);

// What the chat shows in place of an answer where a run was stopped or failed; empty when nothing had come.
std::string unfinished_answer(const Json& task);

}  // namespace runs
