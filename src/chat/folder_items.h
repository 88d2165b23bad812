#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

// What a folder holds, for lists that people read.
namespace chat {

struct Item {
    std::string name;
    bool is_folder = false;
    std::uint64_t bytes = 0;
    std::int64_t changed = 0;  // seconds since 1970
};

// Its files and folders in no order, without links and what else there may be; nothing when it can't be read.
std::vector<Item> read_folder(const std::filesystem::path& folder);

// As people look for them: folders first, names in the order of their language, 2 before 10.
void sort_by_name(std::vector<Item>& items);

// "bytes changed name" of each, "-" for the bytes of a folder, with a "/" after it, which no name can have.
// One text for all: with an object for each, a folder of 50,000 files takes half a second.
std::string write_items(const std::vector<Item>& items);

}  // namespace chat
