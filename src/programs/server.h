#pragma once

#include <filesystem>

namespace programs {

// Runs the tool server through which an agent starts the approved programs of a policy file.
void serve(const std::filesystem::path& policy);

}  // namespace programs
