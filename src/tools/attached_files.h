#pragma once

#include <filesystem>
#include <string>

namespace tools {

// Lets an agent read what people attached to a conversation, and nothing else.
void serve_attached_files(const std::filesystem::path& folder, const std::string& language);

}  // namespace tools
