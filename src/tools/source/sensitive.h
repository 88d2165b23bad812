#pragma once

#include <filesystem>

namespace source {

// Whether any part of the path is named like a credential or an agent's own configuration.
bool is_sensitive(const std::filesystem::path& path);

}  // namespace source
