#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace restore_points {

struct WorkFile {
    std::string path;
    std::uint64_t size = 0;
};

// Files, folders and permissions that git silently leaves out. Paths are relative to the folder; symlinks are
// never followed.
struct Survey {
    std::vector<WorkFile> ignored_work;  // ignored files that are the user's work
    std::vector<std::string> excluded;   // everything else that git leaves out, whole folders as one entry
    std::vector<std::string> empty_folders;  // folders without included files
    std::vector<std::string> unreadable;     // folders
    std::vector<std::string> owner_only;     // for their owner only, without the content of such folders
};

// `ignored` lists the files that the folder's rules ignore, and whole folders with a slash at the end.
Survey survey_folder(const std::filesystem::path& folder, const std::vector<std::string>& ignored);

// Whether an ignored file is the user's work, judging by its name and the names of all its folders.
bool is_work_path(std::string_view path);

}  // namespace restore_points
