#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

// Contents of a folder, for lists that the user sees.
namespace chat {

struct FolderItem {
    std::string name;
    bool is_folder = false;
    std::uint64_t bytes = 0;
    std::int64_t modified_at = 0;  // seconds since 1970
};

// Returns the files and folders in no particular order, without links and special files. Empty if the folder
// can't be read.
std::vector<FolderItem> read_folder(const std::filesystem::path& folder);

// Sorts folders before files, names in the order of the user's language, and 2 before 10.
void sort_by_name(std::vector<FolderItem>& items);

// Returns "bytes changed name" for each item, with "-" as the size of a folder. Each ends with a "/", which
// names can't contain. JSON objects would take half a second for a folder with 50,000 files.
std::string serialize_items(const std::vector<FolderItem>& items);

}  // namespace chat
