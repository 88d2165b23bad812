#pragma once

#include <filesystem>
#include <span>
#include <string_view>
#include <vector>

// What other programs run by themselves as soon as somebody works in a folder: hooks and settings of git, of
// editors and of agents. Whoever may write there may do all that the person may.
namespace programs {

// They count in every folder of a project. Without "HEAD" git takes no folder for a repository.
inline constexpr std::string_view self_running_names[] = {
    ".git",      ".claude", ".vscode", ".idea",     ".cursor",       ".agents",        ".codex", ".gemini",
    ".mcp.json", ".qwen",   ".husky",  ".opencode", "opencode.json", "opencode.jsonc", "HEAD"};

// What git takes for hooks or for further settings besides, and where links of these names lead: below the
// project, whether or not something is there by now. Of the project, or of a folder in it.
std::vector<std::filesystem::path> further_self_running(const std::filesystem::path& project,
                                                        const std::filesystem::path& folder = {});

// Whether what is written there may run by itself. The path is below the project, or relative to it.
bool runs_by_itself(const std::filesystem::path& project, const std::filesystem::path& path);

// Removes the empty files that the sandbox of an agent program puts where one of these is missing, so that
// nobody makes it, and those of the named folders that are empty. The program does so itself, unless it is
// ended while it changes a file. Those of a sandbox in which something still works stay.
void remove_left_covers(const std::filesystem::path& project, std::span<const char* const> folders = {});

}  // namespace programs
