#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "platform/folders.h"

namespace platform {

// The folder in which another program keeps the user's settings, sign-in and sessions.
struct ProgramHome {
    const char* variable;             // environment variable with the folder, if the user has moved it
    std::string_view default_folder;  // default folder, below the home folder
    std::string_view sign_in_file;    // file with the sign-in, below the folder

    std::optional<std::filesystem::path> custom_folder() const;
    std::filesystem::path folder(const std::filesystem::path& user_home = home_folder()) const;
};

inline constexpr ProgramHome claude_home{"CLAUDE_CONFIG_DIR", ".claude", ".credentials.json"};
inline constexpr ProgramHome codex_home{"CODEX_HOME", ".codex", "auth.json"};
inline constexpr ProgramHome gemini_home{"GEMINI_CLI_HOME", "", ".gemini/oauth_creds.json"};
inline constexpr ProgramHome qwen_home{"QWEN_HOME", ".qwen", "oauth_creds.json"};
inline constexpr ProgramHome opencode_home{"XDG_DATA_HOME", ".local/share", "opencode/auth.json"};
inline constexpr ProgramHome program_homes[] = {claude_home, codex_home, gemini_home, qwen_home,
                                                opencode_home};

}  // namespace platform
