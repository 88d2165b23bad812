#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Reads git settings without reading or running anything that they refer to. Settings that are too long to
// examine cause a failure, because they must not count as empty.
namespace folders {

struct Setting {
    // "section.variable" or "section.subsection.variable". Only the subsection can have capital letters.
    std::string name;
    std::string value;
};

// Whether git, or one of its tools, runs the value as a program.
bool names_program(const Setting& setting);
bool may_name_program(std::string_view settings);  // quick check of a text in lower case

// Returns nullopt if git rejects the text or isn't installed.
std::optional<std::vector<Setting>> read_settings(std::string_view text);

// Read the settings in a file, as text or parsed. Empty if the file is missing or not readable for this user.
// settings_in() is also empty if git rejects the text.
std::string settings_text(const std::filesystem::path& file);
std::vector<Setting> settings_in(const std::filesystem::path& file);

}  // namespace folders
