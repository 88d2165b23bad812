#pragma once

#include <string>
#include <string_view>

// Finds out which files are the user's work although the project's rules ignore them: notes, texts and
// pictures, but no secrets and nothing that a build or a package manager creates.
namespace restore_points {

// Whether folders with this name contain only generated files. Ignores letter case.
bool is_generated_folder(std::string_view name);

// Whether an ignored folder may hold work, judged by its own name.
bool may_contain_work(std::string_view folder_name);

// Whether an ignored file is work, judged by its own name.
bool is_work_file(std::string_view file_name);

}  // namespace restore_points
