#pragma once

#include <string>
#include <string_view>

// Which of the files that a project's own rules ignore are somebody's work all the same: notes, texts and
// pictures, but no secrets and nothing that a build or a package manager makes.
namespace restore_points {

// Folders that hold nothing but what programs make, in any letter case.
bool is_produced_folder(std::string_view name);

// Whether an ignored folder may hold work, judged by its own name.
bool may_hold_work(std::string_view folder_name);

// Whether an ignored file is work, judged by its own name.
bool is_work_file(std::string_view file_name);

}  // namespace restore_points
