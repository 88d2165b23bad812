#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Reads git settings without reading or running anything that they refer to. Settings that are too long to
// examine cause a failure, because they must not count as empty.
namespace folders {

struct GitSetting {
    // "section.variable" or "section.subsection.variable". Only the subsection can have capital letters.
    std::string name;
    std::string value;
};

// Whether git, or one of its tools, runs the value as a program.
bool is_program_setting(const GitSetting& setting);
bool may_contain_program(std::string_view settings);  // quick check of a text in lower case

// Returns nullopt if git rejects the text or isn't installed.
std::optional<std::vector<GitSetting>> parse_git_settings(std::string_view text);

// Read the settings in a file, as text or parsed. Empty if the file is missing or not readable for this user.
// load_git_settings() is also empty if git rejects the text.
std::string read_git_settings_text(const std::filesystem::path& file);
std::vector<GitSetting> load_git_settings(const std::filesystem::path& file);

}  // namespace folders
