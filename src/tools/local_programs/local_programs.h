#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json.h"

// Programs of others that agents and people often need: which of them are here. None is started to find out.
namespace local_programs {

struct Entry {
    const char* id;
    const char* name;
    const char* file;     // as other systems name it
    const char* program;  // as this one does
    const char* package;  // of the package manager
    const char* page;     // where its makers offer it
};

const Entry& find_entry(std::string_view id);  // fails for any other program
std::optional<std::filesystem::path> locate(const Entry& entry);

Json inventory();

}  // namespace local_programs
