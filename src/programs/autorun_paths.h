#pragma once

#include <filesystem>
#include <span>
#include <string_view>
#include <vector>

// Files that other programs run automatically as soon as someone works in a folder: hooks and settings of
// git, editors and agents. Anyone who can write to them can do everything that the user can.
namespace programs {

// Names of such files and folders, anywhere in a project. "HEAD" is one of them because git needs it to
// recognize a repository.
inline constexpr std::string_view autorun_names[] = {
    ".git",      ".claude", ".vscode", ".idea",     ".cursor",       ".agents",        ".codex", ".gemini",
    ".mcp.json", ".qwen",   ".husky",  ".opencode", "opencode.json", "opencode.jsonc", "HEAD"};

// Returns further such paths of the project, or of a folder in it: hooks, scripts and included settings that
// git's settings name, and the targets of symlinks with one of the names above. The paths are relative to the
// project and may not exist yet.
std::vector<std::filesystem::path> find_autorun_paths(const std::filesystem::path& project,
                                                      const std::filesystem::path& folder = {});

// Whether content that is written to this path may run automatically. The path is below the project, or
// relative to it.
bool is_autorun_path(const std::filesystem::path& project, const std::filesystem::path& path);

// Removes the empty files that an agent program's sandbox creates in place of missing ones of this kind, so
// that nobody else can create them. Also removes the given folders if they are empty. The program does this
// itself, unless it is killed while it changes a file. Those of a sandbox that is still in use remain.
void remove_leftover_mount_points(const std::filesystem::path& project,
                                  std::span<const char* const> folders = {});

}  // namespace programs
