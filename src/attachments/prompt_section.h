#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "attachments/folder_scan.h"

namespace attachments {

// Tells an agent which files are attached and how to read them; small texts stand in it whole. Empty without
// files. `header` opens it and `extra` follows its rules; `has_commands` says that the agent can run some,
// `language` is the person's.
std::string prompt_section(const std::filesystem::path& folder, std::vector<ListedFile> files,
                           std::string_view header, std::string_view extra, bool has_commands,
                           std::string_view language = {});

}  // namespace attachments
