#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace source {

// What the person and their project forbid an agent program in its settings (`permissions.deny`), as its
// rules. `program_home` is the person's for that program, `settings_folder` its folder in projects.
std::vector<std::string> forbidden_by_settings(const std::filesystem::path& program_home,
                                               const std::filesystem::path& project,
                                               std::string_view settings_folder);

// The files of a folder that Claude Code's settings withhold from every agent: "Read(./secrets/**)".
class Forbidden {
  public:
    // All the paths by which the person knows the folder, such as the one of which it is a copy; some may be
    // empty.
    Forbidden() = default;
    Forbidden(const std::filesystem::path& claude_home, std::vector<std::filesystem::path> folders);

    bool has(const std::filesystem::path& inner) const;  // below the folder

  private:
    using Steps = std::vector<std::string>;
    struct Rule {
        Steps steps;
        bool is_absolute;
    };
    void add(std::string_view path);

    std::vector<Steps> folders_;
    std::vector<Rule> rules_;
};

}  // namespace source
