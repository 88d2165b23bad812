#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace source {

// Returns the rules in the settings of the user and the project that deny an agent program access
// (`permissions.deny`). `program_home` is the program's folder in the user's home, `settings_folder` its
// folder in projects.
std::vector<std::string> read_deny_rules(const std::filesystem::path& program_home,
                                         const std::filesystem::path& project,
                                         std::string_view settings_folder);

// Files of a folder that the settings of Claude Code hide from all agents, such as "Read(./secrets/**)".
class DeniedFiles {
  public:
    // `folders`: all paths by which the user knows the folder, such as a copy's original. Some may be empty.
    DeniedFiles() = default;
    DeniedFiles(const std::filesystem::path& claude_home, std::vector<std::filesystem::path> folders);

    bool has(const std::filesystem::path& inner) const;  // relative to the folder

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
