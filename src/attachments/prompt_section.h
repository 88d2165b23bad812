#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "attachments/folder_scan.h"

namespace attachments {

// Returns the part of a prompt that tells an agent which files are attached and how to read them. Short texts
// are included in full. Empty without files. It begins with `header`, and `extra` follows its rules.
// `has_commands` tells whether the agent can run commands; `language` is the user's.
std::string prompt_section(const std::filesystem::path& folder, std::vector<ListedFile> files,
                           std::string_view header, std::string_view extra, bool has_commands,
                           std::string_view language = {});

}  // namespace attachments
