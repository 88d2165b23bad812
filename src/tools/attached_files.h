#pragma once

#include <filesystem>
#include <string>

namespace tools {

// Runs the tool server that lets an agent read the files attached to a conversation, and nothing else.
void serve_attached_files(const std::filesystem::path& folder, const std::string& language);

}  // namespace tools
