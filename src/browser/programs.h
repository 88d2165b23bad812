#pragma once

#include <filesystem>
#include <optional>

namespace browser {

// A browser of the Chromium family that is installed on this computer.
std::optional<std::filesystem::path> find_browser_executable();

// An agent's profile: the folder of that name in `browser` below the base folder. Makes nothing. Fails with
// "Choose an agent for the browser".
std::filesystem::path join_checked_browser_name(const std::filesystem::path& base, std::string_view agent);

// Whether a browser runs with this profile.
bool is_in_use(const std::filesystem::path& profile);

// The same, asked of the browser itself: what it has left there may be old.
bool is_running(const std::filesystem::path& profile);

}  // namespace browser
