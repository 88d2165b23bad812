#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace chat {

// The approved skills that agents proposed for this one.
std::vector<store::Record> approved_skills(store::Connection& db, std::string_view agent);

// Those of the names that a record's `tools` switch off.
std::vector<std::string> tools_switched_off(const std::vector<std::string>& names, const Json& record);

struct FileReference {
    std::string id;
    std::string name;  // empty where the source gives none
};
// The files that one message of a chat export refers to, each once.
std::vector<FileReference> files_of_exported_message(const Json& entry);

}  // namespace chat
