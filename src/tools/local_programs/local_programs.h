#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json.h"

// Finds common third-party programs on this computer without starting them.
namespace local_programs {

struct Entry {
    const char* id;
    const char* name;
    const char* file;     // file name on Windows
    const char* program;  // file name on this system
    const char* package;  // id in the package manager
    const char* page;     // official download page
};

const Entry& find_entry(std::string_view id);  // fails for an unknown id
std::optional<std::filesystem::path> locate(const Entry& entry);

Json inventory();

}  // namespace local_programs
