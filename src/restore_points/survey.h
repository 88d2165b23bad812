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

// What git passes over without a word. Paths are relative to the folder; links are never followed.
struct Survey {
    std::vector<WorkFile> ignored_work;      // ignored files that are somebody's work
    std::vector<std::string> excluded;       // everything else that git leaves out, whole folders as one
    std::vector<std::string> empty_folders;  // without anything that is kept
    std::vector<std::string> unreadable;     // folders
    std::vector<std::string> owners_alone;   // what nobody else may read, without what lies in such a folder
};

// `ignored` is what the folder's rules ignore: files, and whole folders with a slash at the end.
Survey survey_folder(const std::filesystem::path& folder, const std::vector<std::string>& ignored);

// Whether an ignored file is work, judged by every name on its way.
bool is_work_path(std::string_view path);

}  // namespace restore_points
