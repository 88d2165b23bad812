#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace programs {

// Names as git writes them ("core.hookspath"), and values.
using GitSettings = std::vector<std::pair<std::string, std::string>>;

// What a file with settings of git says. Nothing that it names is read or run. Nothing when git can't read
// it.
std::optional<GitSettings> read_git_settings(std::string_view text);

// Whether they are what a new or cloned repository has, and name no program and no further file.
bool are_harmless_settings(std::string_view text);

}  // namespace programs
