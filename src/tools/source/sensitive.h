#pragma once

#include <filesystem>

namespace source {

// Whether any part of the path is named like a credential file or an agent program's configuration.
bool is_sensitive(const std::filesystem::path& path);

}  // namespace source
