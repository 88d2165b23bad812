#pragma once

#include <filesystem>
#include <optional>

namespace browser {

// Finds an installed browser of the Chromium family.
std::optional<std::filesystem::path> find_browser_executable();

// Returns an agent's profile folder, `browser/AGENT` below the base folder, without creating it. Fails with
// "Choose an agent for the browser".
std::filesystem::path browser_profile_folder(const std::filesystem::path& base, std::string_view agent);

// Whether a browser runs with this profile, according to its lock.
bool is_in_use(const std::filesystem::path& profile);

// Like is_in_use(), but asks the browser itself, since the lock may be stale.
bool is_running(const std::filesystem::path& profile);

}  // namespace browser
