#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What stands in git's settings. Nothing that they name is read or run. Settings that are too long to be
// looked through fail: they must not pass for none.
namespace folders {

struct Setting {
    std::string name;  // "section.variable" or "section.part.variable", the part alone with its capitals
    std::string value;
};

// Whether git, or a program that belongs to it, starts what the value says.
bool names_program(const Setting& setting);
bool may_name_program(std::string_view settings);  // a quick look, at small letters

// Nothing when git refuses the text, or isn't there.
std::optional<std::vector<Setting>> read_settings(std::string_view text);

// Of a file; none for one that is missing, isn't ours to read or that git refuses.
std::string settings_text(const std::filesystem::path& file);
std::vector<Setting> settings_in(const std::filesystem::path& file);

}  // namespace folders
