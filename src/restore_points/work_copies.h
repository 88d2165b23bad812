#pragma once

#include <filesystem>
#include <string>

#include "restore_points/restore_points.h"

// A run can work in a copy of the project folder, which is created from its restore point. Its changes are
// applied to the folder when the user wants that, unless the folder has other changes of the same files.
namespace restore_points {

// Creates the copy completely or not at all: if `copy` exists afterwards, it is complete.
void create_run_work_copy(const std::filesystem::path& profile, const std::filesystem::path& folder,
                          const std::string& id, const std::filesystem::path& copy,
                          std::stop_token stop = {});

Changes list_work_copy_changes(const std::filesystem::path& profile, const std::filesystem::path& folder,
                               const std::string& id, const std::filesystem::path& copy,
                               std::stop_token stop = {});

// Fails without changing anything if one of the changes can't be applied. Leaves out files that control other
// programs, such as `.vscode`. After an interruption, another call continues where this one stopped. The
// safety point is a restore point of the folder before the changes; `save` receives its id before any file
// changes.
RestoreResult apply_work_copy_changes(const std::filesystem::path& profile,
                                      const std::filesystem::path& folder, const std::string& id,
                                      const std::filesystem::path& copy, const SaveSafetyPoint& save = {});

// Reverts the changes of an interrupted apply_work_copy_changes(). `before` is the restore point that was
// created when it began. Other changes since then remain.
void revert_interrupted_apply(const std::filesystem::path& profile, const std::filesystem::path& folder,
                              const std::string& id, const std::filesystem::path& copy,
                              const std::string& before);

void remove_run_work_copy(const std::filesystem::path& copy);

// Whether any existing work copy needs this git store.
bool has_work_copies(const std::filesystem::path& store);

}  // namespace restore_points
