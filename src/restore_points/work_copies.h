#pragma once

#include <filesystem>
#include <string>

#include "restore_points/restore_points.h"

// A run can work in a copy of the project folder, filled from its restore point. What it changed there is
// applied to the folder when the person wants it, after a check that the folder has no other changes of the
// same files.
namespace restore_points {

// Fills the copy whole or not at all: what stands at its place afterwards is complete.
void create_run_work_copy(const std::filesystem::path& profile, const std::filesystem::path& folder,
                          const std::string& id, const std::filesystem::path& copy,
                          std::stop_token stop = {});

Changes list_work_copy_changes(const std::filesystem::path& profile, const std::filesystem::path& folder,
                               const std::string& id, const std::filesystem::path& copy,
                               std::stop_token stop = {});

// Changes nothing unless all of it can be applied; trying again after an interruption goes on where it
// stopped. The safety point is the folder as it was before; `keep` gets it before any file changes.
Restored apply_work_copy_changes(const std::filesystem::path& profile, const std::filesystem::path& folder,
                                 const std::string& id, const std::filesystem::path& copy,
                                 const KeepSafetyPoint& keep = {});

// Takes back what an apply had changed that was cut off. The folder was `before` when it began; what else has
// changed since then stays.
void take_back_half_apply(const std::filesystem::path& profile, const std::filesystem::path& folder,
                          const std::string& id, const std::filesystem::path& copy,
                          const std::string& before);

void remove_run_work_copy(const std::filesystem::path& copy);

// Whether copies still need what this git store holds.
bool has_work_copies(const std::filesystem::path& store);

}  // namespace restore_points
