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

// Where a browser that an agent has for itself listens, if it does. `port` is what its profile says.
struct Endpoint {
    bool alive = false;
    std::uint16_t port = 0;
};
Endpoint probe_devtools_active_port(const std::filesystem::path& profile,
                                    std::chrono::milliseconds patience = std::chrono::milliseconds{500});

}  // namespace browser
