#pragma once

#include <filesystem>

namespace programs {

// The tool server through which an agent runs the approved programs of a policy file.
void serve(const std::filesystem::path& policy);

}  // namespace programs
